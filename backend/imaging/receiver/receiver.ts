import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { getIsClient, heldDoctors, userDataFile } from '../../core/data/installation.ts';
import { announce } from '../../core/events.ts';
import { foldersIn } from '../../core/files/files.ts';
import { keepProcess } from '../../core/processes/process.ts';
import { takeGroup } from '../inbox/inbox.ts';
import { logImaging } from '../inbox/log.ts';
import { admitDevice } from './devices.ts';
import type { ReceiverOwner, receiverTasks } from './receiver.child.ts';
import { getReceiverSettings, setReceiverSettings } from './settings.ts';

let stop: (() => void) | undefined;
let state: { running: boolean; problem: string | null } = { running: false, problem: null };
/** The studies whose next image may still come. */
const quietTimes = new Map<string, NodeJS.Timeout>();

export const getReceiverState = () => state;

/** Starts, restarts or stops the receiver, as the settings say. A client has no databases, and so no receiver. */
export function applyReceiverSettings(): void {
  closeReceiver();
  if (getIsClient()) return;
  const settings = getReceiverSettings();
  const [first] = heldDoctors();
  if (!settings.selectedDoctorCode && first) setReceiverSettings({ ...settings, selectedDoctorCode: first });
  finishOpenStudies();
  if (!settings.enabled) return;
  const root = receivedFolder();
  mkdirSync(root, { recursive: true });
  stop = keepProcess<typeof receiverTasks>('imaging-receiver', {}, (receiver) =>
    receiver.listen(settings.port, root, owner).catch((error) => {
      setState({ running: false, problem: error.code ?? error.message });
      throw error;
    }),
  );
}

export function closeReceiver(): void {
  stop?.();
  stop = undefined;
  for (const timer of quietTimes.values()) clearTimeout(timer);
  quietTimes.clear();
  setState({ running: false, problem: null });
}

/** The doctor who gets the studies, if his database is still here. */
export const getReceivingDoctor = (): DoctorCode | undefined =>
  heldDoctors().find((code) => code === getReceiverSettings().selectedDoctorCode);

export const countOpenStudies = (): number => openStudies().length;

const owner: ReceiverOwner = {
  async listening() {
    setState({ running: true, problem: null });
    finishOpenStudies();
  },
  admit: async (title, address) => admitDevice(title, address),
  stored: async (study) => awaitQuiet(study),
};

function setState(next: typeof state): void {
  if (next.running === state.running && next.problem === state.problem) return;
  state = next;
  announce('imaging-receiver', null);
}

const receivedFolder = () => userDataFile('imaging-received');
const ENDING = '.tmp';

const openStudies = () =>
  foldersIn(receivedFolder()).flatMap((name) => (name.endsWith(ENDING) ? name.slice(0, -ENDING.length) : []));

/** What an earlier run received and couldn't finish. */
function finishOpenStudies(): void {
  for (const study of openStudies()) awaitQuiet(study);
}

/** Each image starts the quiet time of its study anew. */
function awaitQuiet(study: string): void {
  clearTimeout(quietTimes.get(study));
  const timer = setTimeout(() => finishStudy(study), getReceiverSettings().debounceSeconds * 1000);
  quietTimes.set(study, timer.unref());
}

/** An image that comes later begins a new group, and gives a further document. */
function finishStudy(study: string): void {
  quietTimes.delete(study);
  const doctor = getReceivingDoctor();
  if (!doctor) {
    logImaging(`dicom ${study}: waits, because no doctor is chosen`);
    return;
  }
  try {
    const group = { source: 'dicom', name: `${study}-${Date.now()}` } as const;
    takeGroup(doctor, group, join(receivedFolder(), study + ENDING));
  } catch (error) {
    // On Windows, a folder can't be moved while one of its files is open.
    console.error(`[imaging] the study ${study} waits:`, error);
    awaitQuiet(study);
  }
}
