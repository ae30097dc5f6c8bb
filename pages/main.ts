// The page of the main window.

import { createApp } from 'vue';
import App from './App.vue';
import { applyBrand } from './brand.ts';
import { listenForKeys } from './keyboard.ts';
import { startLanguage } from './language.ts';
import { router } from './place.ts';

applyBrand();
startLanguage();
listenForKeys();
createApp(App).use(router).mount('#app');
