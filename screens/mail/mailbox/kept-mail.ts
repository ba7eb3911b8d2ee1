import { use } from 'react';
import { WindowDoctor } from '../../data/operations.ts';
import { useMailSession } from './session.ts';

/** Goes on storing the drafts that a reload has interrupted, and asks about them before the window closes. */
export function KeptMail() {
  useMailSession(use(WindowDoctor));
  return null;
}
