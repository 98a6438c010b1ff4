import './sample-core';
import '../shell/theme.css';
import '../shell/base.css';
import { createRoot } from 'react-dom/client';
import { Gallery } from './Gallery';

createRoot(document.getElementById('root')!).render(<Gallery />);
