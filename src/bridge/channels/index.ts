// Every channel between pages and the main process, by name. Both ends take channels only from here.

export const IPC_CHANNELS = {} as const;
