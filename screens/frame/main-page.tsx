import { Navigate } from 'react-router';
import { useInstallation, usePages } from './context.ts';
import { isOffered } from './page.ts';

/** "/" leads to the page that the practice works from. */
export function MainPage() {
  const installation = useInstallation();
  const first = usePages().find((page) => page.rail && isOffered(page, installation));
  return first && <Navigate to={first.path} replace />;
}
