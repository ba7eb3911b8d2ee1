import { useEffect, useEffectEvent } from 'react';
import { redirect, replace } from 'react-router';
import { notifyError } from '../data/notifications.ts';
import { makeRequest, queryClient } from '../data/operations.ts';

/**
 * "/leave" closes the doctor's account and leads to the choice of another. As a route, it is guarded like any other
 * navigation. "?doctor=CODE" opens that account at once, and "?to=/practice/mail" a practice-wide page.
 */
export async function leaveDoctor({ request }: { request: Request }): Promise<Response> {
  const { searchParams } = new URL(request.url);
  for (const guard of [...guards]) {
    if (!(await guard())) return replace(location.pathname + location.search);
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

const guards = new Set<() => Promise<boolean>>();

/** Runs before the account closes, to ask about work that would be lost and to clear up. False keeps it open. */
export function useLeaveAccountGuard(guard: () => Promise<boolean>): void {
  const latest = useEffectEvent(guard);
  useEffect(() => {
    const registered = () => latest();
    guards.add(registered);
    return () => void guards.delete(registered);
  }, []);
}
