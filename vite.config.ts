import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

// One page serves every window; the views that only some windows show are modules of their own.
export default defineConfig({
  root: 'src/app/ui',
  base: './',
  plugins: [react()],
  build: {
    outDir: '../../../dist/pages',
    emptyOutDir: true,
    target: 'safari17',
    modulePreload: false, // WebKit would fetch every module of our scheme twice
  },
});
