/*
 * Sends "/" on to the main page: the one chosen for the doctor, or else a default that depends on
 * the edition. The choice is a short name, which is mapped to a path here.
 */
import { Navigate } from 'react-router';
import { type AnswerOf, useAnswer } from '../../data/operations.ts';
import { Loading } from '../../ui/pages/states.tsx';
import { useInstallation, usePages } from '../context.ts';
import { isOffered } from '../page.ts';

export type MainPage = NonNullable<AnswerOf<'get-main-page'>>;

export const mainPages: Record<MainPage, string> = {
  calendar: '/calendar',
  dossier: '/patients/patient-search',
  invoice: '/invoices/invoice-step-1',
};

/** The doctor's main page, or the edition's default. Undefined while it loads. */
export function useMainPage(): MainPage | undefined {
  const { isFull } = useInstallation();
  const chosen = useAnswer('get-main-page', {});
  return chosen.isPending ? undefined : (chosen.data ?? (isFull ? 'dossier' : 'invoice'));
}

/** "/" leads there. */
export function MainPage() {
  const installation = useInstallation();
  const pages = usePages();
  const main = useMainPage();
  if (!main) return <Loading />;
  const path = mainPages[main];
  // The path counts only if a feature lists that page. Otherwise the first page on the rail that
  // is offered to this installation takes its place.
  const page =
    pages.find((each) => each.path === path) ??
    pages.find((each) => each.rail && isOffered(each, installation));
  // With `replace`, "/" leaves no entry in the history; going back would otherwise land on it and
  // be sent forward again.
  return page && <Navigate to={page.path} replace />;
}
