import { extensionPoint } from '#shared/extension-point.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { getIsClient, heldDoctors } from '../../core/data/installation.ts';
import { type Change, onChange } from '../../core/events.ts';
import { extensionsOf, type Lifecycle } from '../../core/feature.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { isServiceSetUp } from '../../network/services.ts';
import { ONLINE_ID, onlineDoctorId } from '../activation-state.ts';
import { hasDoctorSeed, SEED } from '../doctor-key.ts';
import { type DoctorLiveEvent, RelayClient } from './relay-client.ts';

/** What later features do with the live events of a doctor's online agenda. */
export const liveEventReaders = extensionPoint<{
  onEvent(doctor: DoctorCode, event: DoctorLiveEvent): void;
  /** The connection is there, perhaps after a gap in which events were missed. */
  onConfirmed(doctor: DoctorCode): void;
}>();

/** By the doctor's id at the online agenda. */
const clients = new Map<number, { doctor: DoctorCode; client: RelayClient }>();
const START_DELAY = 2_000;
let pending: NodeJS.Timeout | undefined;

/** Follows the doctors whose databases are here. Workstations get their changes from the practice server. */
export function followLiveEvents(): Lifecycle {
  let unsubscribe = () => {};
  return {
    start() {
      refreshLiveEventWiring(START_DELAY);
      unsubscribe = onChange(rewireOnChange);
    },
    stop() {
      unsubscribe();
      clearTimeout(pending);
      for (const { doctor } of clients.values()) stopFollowing(doctor);
    },
  };
}

function rewireOnChange({ kind, doctor, scope }: Change): void {
  const isActivation = kind === 'settings' && [ONLINE_ID, SEED].includes(Object(scope).key);
  // Its client may be waiting long after a refusal of the former key.
  if (isActivation && doctor) stopFollowing(doctor);
  if (isActivation || kind === 'doctors' || kind === 'installation') refreshLiveEventWiring();
}

function refreshLiveEventWiring(delay = 0): void {
  clearTimeout(pending);
  pending = setTimeout(wire, delay).unref();
}

function wire(): void {
  const doctors = getIsClient() || !isServiceSetUp('onlineRelay') ? [] : heldDoctors();
  for (const { doctor } of clients.values()) if (!doctors.includes(doctor)) stopFollowing(doctor);
  for (const doctor of doctors) {
    const id = onlineIdOf(doctor);
    if (!id || clients.has(id)) continue;
    const client = new RelayClient(doctor, id, {
      onEvent(event) {
        for (const reader of extensionsOf(liveEventReaders)) reader.onEvent(doctor, event);
      },
      onConfirmed() {
        for (const reader of extensionsOf(liveEventReaders)) reader.onConfirmed(doctor);
      },
    });
    clients.set(id, { doctor, client });
  }
}

function onlineIdOf(doctor: DoctorCode): number | null {
  try {
    const db = databaseOf(doctor);
    return hasDoctorSeed(db) ? onlineDoctorId(db) : null;
  } catch (error) {
    console.error(`[live events] database of ${doctor} not readable:`, (error as Error).message);
    return null;
  }
}

function stopFollowing(doctor: DoctorCode): void {
  for (const [id, followed] of clients) {
    if (followed.doctor !== doctor) continue;
    followed.client.stop();
    clients.delete(id);
  }
}
