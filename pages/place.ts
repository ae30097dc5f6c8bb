// Where the main window is. `openPlace('/settings?section=ai-models')` leads there from everywhere: rows, links in
// sentences, notices, commands. The place stands behind "#" in the window's address, so back, forward and reload keep it.

import { computed, shallowRef } from 'vue';
import { createRouter, createWebHashHistory, type RouteComponent } from 'vue-router';
import { t } from '../src/base/texts/translate.ts';
import { NEW_CHAT, type PlaceAddress, placeAt, placeMeant } from '../src/bridge/vocabulary/places.ts';
import { tell } from './notices.ts';

/** The parts of a place, such as the sections of settings, are its page's own matter. */
type WholePlace = Exclude<PlaceAddress, `${string}?${string}`>;

const pages: Readonly<Record<WholePlace, () => Promise<RouteComponent>>> = {
  '/conversations': () => import('./conversations/ConversationPlace.vue'),
  '/approvals': () => import('./approvals/WaitingView.vue'),
  '/dynamic-workflows': () => import('./tasks/TasksPlace.vue'),
  '/workflows': () => import('./workflows/WorkflowsPlace.vue'),
  '/agents': () => import('./agents/AgentsPlace.vue'),
  '/prompts': () => import('./prompts/PromptsPlace.vue'),
  '/council': () => import('./council/CouncilPlace.vue'),
  '/tools/knowledge': () => import('./knowledge/KnowledgePlace.vue'),
  '/data-board': () => import('./usage/DataBoard.vue'),
  '/tools/company-data': () => import('./company-data/CompanyDataPlace.vue'),
  '/settings': () => import('./settings/SettingsView.vue'),
};

/** Until the conversations are there: the frame goes on to the newest. */
const START = '/';

export const router = createRouter({
  history: createWebHashHistory(),
  routes: [
    ...Object.entries(pages).map(([path, component]) => ({ path, component })),
    { path: '/:other(.*)', component: { render: () => null } },
  ],
});

/** Where people want to be; their page may still be loading. */
const chosenPath = shallowRef(START);

router.beforeEach(({ path, fullPath }) => {
  chosenPath.value = path;
  const meant = placeMeant(fullPath);
  if (meant !== fullPath) return meant;
  return path === START || path in pages || NEW_CHAT;
});

const route = computed(() => router.currentRoute.value);

/** No place has been chosen yet. */
export const isAtStart = computed(() => route.value.path === START && chosenPath.value === START);
export const pathOfPlace = computed(() => route.value.path);
/** Also when only a part of it stands open. */
export function isOpenPlace(address: string): boolean {
  const open = placeAt(route.value.fullPath);
  return open !== undefined && [open.address, open.within].includes(address);
}
/** The chat that stands open; empty in every other place. */
export const openConversationId = computed(() => (route.value.path === NEW_CHAT ? partOf('id') : ''));

/** What is chosen in the place, as its address says. */
export const partOf = (name: string): string => String(route.value.query[name] ?? '');

/** Nothing should be shown that leads to a place which can't be opened. */
export const canOpen = (address: string): boolean => placeAt(address) !== undefined;

export function openPlace(address: string): void {
  if (canOpen(address)) void router.push(address);
  else tell(t('这里现在打不开'));
}

/** Whoever comes next begins anew. */
export const leavePlace = (): Promise<unknown> => router.replace(START);
