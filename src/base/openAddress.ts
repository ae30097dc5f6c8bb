// Shows a page in the user's browser, for the application and the agent alike.

export { openAddress } from '../host/system/openers.ts';
