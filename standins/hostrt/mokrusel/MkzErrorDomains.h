/*
 * Names error domains; inline gives each array one definition however many sources include it.
 */
#pragma once

inline constexpr char MkzErrorDomain[] = "MkzErrorDomain";
inline constexpr char MkzCapturePlugInErrorDomain[] = "MkzCapturePlugInErrorDomain";
inline constexpr char MkzQuarnReportErrorDomain[] = "MkzQuarnReportErrorDomain";
inline constexpr char MkzMivraImageExperimentErrorDomain[] = "MkzMivraImageExperimentErrorDomain";
