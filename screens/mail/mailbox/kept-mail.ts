import { use } from 'react';
import { WindowDoctor } from '../../data/operations.ts';
import { useInstallation } from '../../shell/context.ts';
import { sessionOf } from './session.ts';

/** Goes on storing the drafts that a reload has interrupted, and asks about them before the window closes. */
export function KeptMail() {
  sessionOf(use(WindowDoctor), useInstallation().user?.userId);
  return null;
}
