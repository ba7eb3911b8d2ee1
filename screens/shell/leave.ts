import { useEffect, useEffectEvent } from 'react';
import { redirect, replace } from 'react-router';
import { notifyError } from '../data/notifications.ts';
import { holdsFormerPages, isUploading, makeRequest, queryClient } from '../data/operations.ts';
import { within } from '../data/within.ts';
import { saveAll } from '../ui/pages/save-before-close.ts';
import { nameWaitingFiles } from '../ui/pages/unsaved.ts';

/**
 * "/leave" closes the doctor's account and leads to the choice of another. As a route, it is guarded like any other
 * navigation. "?doctor=CODE" opens that account at once, and "?to=/practice/mail" a practice-wide page.
 */
export async function leaveDoctor({ request }: { request: Request }): Promise<Response> {
  const { searchParams } = new URL(request.url);
  const clearUp = await mayLeaveAccount();
  if (!clearUp) return replace(location.pathname + location.search);
  const isOver = holdsFormerPages() || (people.size > 1 && (await canReload()));
  await clearUp();
  if (isOver) {
    // As they close, pages of a former server would save what they hold, and once the account is closed nothing refuses it.
    // A new page holds none, nor what somebody else has read and chosen in this one.
    location.replace(request.url);
    return new Promise(() => {});
  }
  await makeRequest('leave-doctor', {}).catch(notifyError);
  await queryClient.invalidateQueries({ queryKey: ['get-installation'] });
  // The next person at this window may see less.
  queryClient.removeQueries({ predicate: ({ queryKey }) => queryKey[2] !== null });
  const doctor = searchParams.get('doctor');
  const to = searchParams.get('to');
  // In a new page, the way back would lead here and close the next account.
  const goTo = location.pathname === '/leave' ? replace : redirect;
  if (doctor) return goTo(`/?doctor=${encodeURIComponent(doctor)}`);
  return goTo(to?.startsWith('/') && !to.startsWith('//') ? to : '/');
}

/** Who has typed his password since this page was loaded. */
const people = new Set<string>();
export function useNotePerson(person: string | null | undefined): void {
  useEffect(() => {
    if (person) people.add(person);
  }, [person]);
}

/** False if a reload would lose something. The next change of account then tries again. */
async function canReload(): Promise<boolean> {
  const isSaved = await within(
    2_000,
    saveAll().then(() => true),
  ).catch(() => false);
  return !!isSaved && !isUploading() && !nameWaitingFiles().length;
}

/** Asks about work that would be lost with the account. Returns what clears up, or null if the user stays. */
export async function mayLeaveAccount(): Promise<null | (() => Promise<void>)> {
  const agreed: (() => unknown)[] = [];
  for (const guard of [...guards]) {
    const answer = await guard();
    if (!answer) return null;
    agreed.push(answer);
  }
  return async () => {
    for (const clearUp of agreed) await clearUp();
  };
}

const signOutSteps = new Set<() => Promise<unknown>>();

/** Runs before the person at this window signs out, while he may still store what he leaves behind. */
export function useBeforeSignOut(step: () => Promise<unknown>): void {
  const latest = useEffectEvent(step);
  useEffect(() => {
    const registered = () => latest();
    signOutSteps.add(registered);
    return () => void signOutSteps.delete(registered);
  }, []);
}
export const prepareSignOut = (): Promise<unknown> => Promise.all([...signOutSteps].map((step) => step()));

type Guard = () => Promise<false | (() => unknown)>;
const guards = new Set<Guard>();

/**
 * Asks before the account closes, about work that would be lost. False keeps it open; otherwise the function that comes
 * back clears up, once everybody has agreed.
 */
export function useLeaveAccountGuard(guard: Guard): void {
  const latest = useEffectEvent(guard);
  useEffect(() => {
    const registered = () => latest();
    guards.add(registered);
    return () => void guards.delete(registered);
  }, []);
}
