import { getIsClient, getIsServer } from '../../core/data/installation.ts';
import { companionProgram } from '../../core/processes/companion.ts';
import { isServiceClient, serverFolder } from '../../core/processes/service-mode.ts';
import { type HandOverFailure, readHandOver } from '../hand-over/record.ts';
import { decideServiceServing } from '../start/turn.ts';
import { readServiceStatus, type ServiceStatus } from '../status/status.ts';
import { isServing } from './connection.ts';

export type ServiceClientState = (ServiceStatus | { available: false }) & {
  /** Whether the service answers; only in a window that is its client. */
  serving?: boolean;
  /** The application registered the service, and no hand-over came of it. */
  unfinishedHandOver?: boolean;
  /** What went wrong while the windows were closed. */
  lastFailure?: HandOverFailure | null;
  /** The service can't read the settings by which it would serve. */
  isUnreadable?: boolean;
};

/** The service mode exists on Windows, or where another companion is named, and only at the practice's server. */
export const isServiceOffered = () => process.platform === 'win32' || Boolean(process.env.VUZO_COMPANION);

export async function readServiceClientState(whenOffline: boolean): Promise<ServiceClientState> {
  const isClient = isServiceClient();
  if (!isServiceOffered() || (!isClient && (getIsClient() || !getIsServer()))) return { available: false };
  const { failure: lastFailure, createdService, phase } = readHandOver();
  const role = isClient ? 'serviceClient' : 'server';
  if (isClient && whenOffline && isServing()) return { available: true, role, serving: true, lastFailure };
  const status = await readServiceStatus(role);
  if (isClient) {
    const serving = isServing();
    const isUnreadable = !serving && decideServiceServing(serverFolder()) === 'unreadable';
    return { ...status, serving, lastFailure, isUnreadable };
  }
  const unfinishedHandOver = createdService && !phase && status.state !== 'off' && !status.error;
  return { ...status, lastFailure, unfinishedHandOver };
}

/** Old profiles are only looked for where there can be any. */
export const hasCompanion = (): boolean => companionProgram() !== null;
