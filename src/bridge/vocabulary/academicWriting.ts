// The academic writing desk: its modules in order, and the indexes that it searches.

export const AW_MODULE_KEYS = ['search', 'read', 'outline', 'write'] as const;
export const AW_API_SOURCES = ['pubmed', 'europepmc', 'arxiv', 'crossref', 'openalex'] as const;
