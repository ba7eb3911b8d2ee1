import { onChange } from '../core/events.ts';
import type { StartContext } from '../core/feature.ts';
import type { RequestUser } from '../core/operation.ts';
import { passwordsSettled, sessionOf, sessionsAt, setSession } from './sessions.ts';
import { whoAmI } from './signed-in-people.ts';

/** Updates the open windows at once when their user's rights or name change. */
export function watchSessionUsers({ runCall }: StartContext): void {
  onChange(({ kind, doctor }) => {
    if (kind !== 'users' || !doctor) return;
    for (const window of sessionsAt(doctor)) void refreshUser(window, runCall);
  });
}

async function refreshUser(window: string, runCall: StartContext['runCall']): Promise<void> {
  await passwordsSettled();
  const { doctor, password, account, user: known } = sessionOf(window);
  const caller = { window, address: null, doctor, password, account };
  // A password that has become invalid is reported by the next call, where a new one can be typed.
  const user = await runCall(whoAmI, {}, caller).catch(() => known);
  const session = sessionOf(window);
  const isSame = session.doctor === doctor && session.password === password;
  if (isSame && JSON.stringify(user) !== JSON.stringify(session.user)) {
    setSession(window, { ...session, user: user as RequestUser | null });
  }
}
