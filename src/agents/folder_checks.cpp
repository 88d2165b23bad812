#include "agents/folder_checks.h"
