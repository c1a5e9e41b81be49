import { createRoot } from 'react-dom/client';
import { AppRouter } from './AppRouter.tsx';

const root = document.getElementById('root');
if (root) createRoot(root).render(<AppRouter />);
