// A plain object: importing Vite's types here would let Node's globals into the windows' type check.
export default {
  base: './',
  build: {
    outDir: '../dist/ui',
    emptyOutDir: true,
    target: 'chrome120',
    modulePreload: { polyfill: false },
    // Pictures stay files, except where a module asks for one inline.
    assetsInlineLimit: 0,
    rolldownOptions: {
      onwarn(warning: { code?: string }, warn: (warning: unknown) => void) {
        // "use client" says nothing to a page without a server.
        if (warning.code !== 'MODULE_LEVEL_DIRECTIVE') warn(warning);
      },
    },
  },
};
