/*
 * Turns the saved choice of a first page into a redirect.
 */
import { Navigate } from 'react-router';
import { type AnswerOf, useAnswer } from '../ui/data.ts';
import { Loading } from '../ui/states.tsx';
import { useInstallation, usePages } from './context.ts';
import { isOffered } from './page.ts';

export type MainPage = NonNullable<AnswerOf<'get-main-page'>>;

export const mainPages: Record<MainPage, string> = {
  calendar: '/calendar',
  dossier: '/patients/patient-search',
  invoice: '/invoices/invoice-step-1',
};

/** "/" leads to the page that the doctor works from, or the one that his edition is made for. */
export function MainPage() {
  const installation = useInstallation();
  const pages = usePages();
  const chosen = useAnswer('get-main-page', {});
  // Redirecting before the answer is there would send the doctor to the default page despite
  // another choice.
  if (chosen.isPending) return <Loading />;
  const path = mainPages[chosen.data ?? (installation.isFull ? 'dossier' : 'invoice')];
  // If the wanted page isn't in the list, the first offered page of the rail takes its place.
  const page =
    pages.find((each) => each.path === path) ??
    pages.find((each) => each.rail && isOffered(each, installation));
  return page && <Navigate to={page.path} replace />;
}
