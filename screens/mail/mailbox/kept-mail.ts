import { use } from 'react';
import { WindowDoctor } from '../../data/operations.ts';
import { useInstallation } from '../../shell/context.ts';
import { useBeforeSignOut } from '../../shell/leave.ts';
import { storeBeforeSignOut } from '../compose/submit.ts';
import { mailSessionsOf, useMailSession } from './session.ts';

/** Goes on storing the drafts that a reload has interrupted, and asks about them before the window closes. */
export function KeptMail() {
  const { person } = useInstallation();
  useMailSession(use(WindowDoctor));
  useBeforeSignOut(() => Promise.all(mailSessionsOf(person).map(storeBeforeSignOut)));
  return null;
}
