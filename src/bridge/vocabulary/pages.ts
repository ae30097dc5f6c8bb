// Pages whose view belongs to their whole route, so that another route below them opens a fresh view.

export const PATH_KEYED_PAGES = [
  '/browse',
  '/conversations',
  '/agents',
  '/manage',
  '/solution-studio',
  '/dynamic-workflows',
  '/workbenches/bid-writer',
  '/workbenches/apparel-store',
  '/workbenches/invoice-agent',
  '/video-studio',
] as const;
