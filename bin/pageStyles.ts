import type { Plugin } from 'vite'

/** Leaves the styles of the page to `boot/page/loadStyles.ts`, so that the first paint doesn't wait for them. */
export function pageStyles(): Plugin {
  return {
    name: 'quorvane-page-styles',
    transformIndexHtml: {
      order: 'post',
      handler: (html, { path }) =>
        path === '/index.html'
          ? html.replaceAll('<link rel="stylesheet"', '<link rel="preload" as="style"')
          : html,
    },
  }
}
