// Lets plain TypeScript import components; their own types are checked with vue-tsc.

declare module '*.vue' {
  import type { Component } from 'vue';

  const component: Component;
  export default component;
}
