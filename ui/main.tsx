import './shell/theme.css';
import './shell/base.css';
import { createRoot } from 'react-dom/client';
import { App } from './shell/App';
import { ErrorBoundary } from './shell/ErrorBoundary';
import { bootStartupScreen, preview } from './startup/boot';

window.__NIMBRA_SPLASH__ = { preview };
bootStartupScreen();

createRoot(document.getElementById('root')!).render(
  <ErrorBoundary>
    <App />
  </ErrorBoundary>,
);
