// The online shop desk: its modules in order, and the platforms that it publishes videos on.

export const BA_MODULE_KEYS = ['video', 'avatar', 'listing', 'finance'] as const;
export const BA_PUBLISH_PLATFORMS = ['douyin', 'kuaishou', 'xiaohongshu', 'wxchannels'] as const;
