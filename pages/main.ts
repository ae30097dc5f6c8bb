// The page of the main window.

import { createApp } from 'vue';
import App from './App.vue';
import { applyBrand } from './brand.ts';
import { listenForKeys } from './keyboard.ts';
import { startLanguage } from './language.ts';
import { router } from './place.ts';
import RuntimeDownload from './start/RuntimeDownload.vue';

applyBrand();
startLanguage();
if (new URLSearchParams(location.search).has('installing')) {
  // The rest of the main process isn't there yet.
  createApp(RuntimeDownload).mount('#app');
} else {
  listenForKeys();
  createApp(App).use(router).mount('#app');
}
