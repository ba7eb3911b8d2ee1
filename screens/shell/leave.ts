import { useEffect, useEffectEvent } from 'react';
import { redirect, replace } from 'react-router';
import { notifyError } from '../data/notifications.ts';
import { holdsFormerPages, makeRequest, queryClient } from '../data/operations.ts';

/**
 * "/leave" closes the doctor's account and leads to the choice of another. As a route, it is guarded like any other
 * navigation. "?doctor=CODE" opens that account at once, and "?to=/practice/mail" a practice-wide page.
 */
export async function leaveDoctor({ request }: { request: Request }): Promise<Response> {
  const { searchParams } = new URL(request.url);
  const clearUp = await mayLeaveAccount();
  if (!clearUp) return replace(location.pathname + location.search);
  await clearUp();
  if (holdsFormerPages()) {
    // As they close, they would save what they hold, and once the account is closed nothing refuses it. A new page holds none.
    location.replace(request.url);
    return new Promise(() => {});
  }
  await makeRequest('leave-doctor', {}).catch(notifyError);
  await queryClient.invalidateQueries({ queryKey: ['get-installation'] });
  // The next person at this window may see less.
  queryClient.removeQueries({ predicate: ({ queryKey }) => queryKey[2] !== null });
  const doctor = searchParams.get('doctor');
  const to = searchParams.get('to');
  if (doctor) return redirect(`/?doctor=${encodeURIComponent(doctor)}`);
  return redirect(to?.startsWith('/') && !to.startsWith('//') ? to : '/');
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
