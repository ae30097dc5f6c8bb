// All shared parts at a glance, in both themes and both directions.

import { createApp } from 'vue';
import { startLanguage } from '../language.ts';
import { router } from '../place.ts';
import SharedParts from './SharedParts.vue';

startLanguage();
createApp(SharedParts).use(router).mount('#app');
