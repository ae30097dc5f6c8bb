// Installed solutions, the packages that they come in, and the studio that makes them.

export const SOLUTION_CHANNELS = {
  SOLUTION_RT_LIST: 'solution-rt:list',
  SOLUTION_RT_INVOKE: 'solution-rt:invoke',
  PACKAGE_HUB_CATALOG: 'package-hub:catalog',
  PACKAGE_HUB_LIST_INSTALLED: 'package-hub:list-installed',
  PACKAGE_HUB_DOWNLOAD: 'package-hub:download',
  PACKAGE_HUB_REMOVE: 'package-hub:remove',
  PACKAGE_HUB_ENSURE: 'package-hub:ensure',
  SOLUTION_STUDIO_SCHEDULED_CALL: 'solution-studio:scheduled-call',

  // pushed to pages
  PACKAGE_HUB_PROGRESS: 'package-hub:progress',
  SOLUTION_RT_EVENT: 'solution-rt:event',
  SOLUTION_STUDIO_EVENT: 'solution-studio:event',
} as const;
