/** `npx vite build ui --config ui/gallery/vite.config.ts`, or `npx vite ui` and open /gallery.html. */
export default {
  base: './',
  build: {
    outDir: '../dist/gallery',
    emptyOutDir: true,
    target: 'chrome120',
    rolldownOptions: { input: 'ui/gallery.html' },
  },
};
