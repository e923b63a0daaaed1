#pragma once

// What identifies this firmware in the host's metadata. The first capture filter fills it in.
struct BuildStrings {
  char fwVersion[32];
  char fwLinkedTime[32];
  char fwToolChain[32];
  char fwRepositories[128];
};
extern BuildStrings gBuildStrings;
