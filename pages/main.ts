// The page of the main window.

import { createApp } from 'vue';
import App from './App.vue';
import { applyBrand } from './brand.ts';
import { startLanguage } from './language.ts';

applyBrand();
startLanguage();
createApp(App).mount('#app');
