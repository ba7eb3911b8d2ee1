import { agenda } from './agenda/feature.ts';
import { agreements } from './agreements/feature.ts';
import { backup } from './backup/feature.ts';
import { billing } from './billing/feature.ts';
import { charts } from './charts/feature.ts';
import { chat } from './chat/feature.ts';
import { cns } from './cns/feature.ts';
import { dbEditor } from './db-editor/feature.ts';
import { demo } from './demo/feature.ts';
import { dictation } from './dictation/feature.ts';
import { doctors } from './doctors/feature.ts';
import { documents } from './documents/feature.ts';
import { esante } from './esante/feature.ts';
import { exchange } from './exchange/feature.ts';
import { executors } from './executors/feature.ts';
import { files } from './files/feature.ts';
import { healthnet } from './healthnet/feature.ts';
import { help } from './help/feature.ts';
import { imaging } from './imaging/feature.ts';
import { imports } from './imports/feature.ts';
import { invitations } from './invitations/feature.ts';
import { labs } from './labs/feature.ts';
import { letters } from './letters/feature.ts';
import { mail } from './mail/feature.ts';
import { messaging } from './messaging/feature.ts';
import { patientApp } from './patient-app/feature.ts';
import { patients } from './patients/feature.ts';
import { portals } from './portals/feature.ts';
import { prescriptions } from './prescriptions/feature.ts';
import { record } from './record/feature.ts';
import { recordExport } from './record-export/feature.ts';
import { reference } from './reference/feature.ts';
import { remoteSupport } from './remote-support/feature.ts';
import { scanning } from './scanning/feature.ts';
import { settings } from './settings/feature.ts';
import { spelling } from './spelling/feature.ts';
import { start } from './start/feature.ts';
import { tasks } from './tasks/feature.ts';
import { updates } from './updates/feature.ts';
import { users } from './users/feature.ts';
import { video } from './video/feature.ts';
import { windowsService } from './windows-service/feature.ts';

/** Every feature of the screens. A feature imports only the features before it. */
// biome-ignore format: one line per feature keeps merges simple
export const features = [
  users,
  updates,
  windowsService,
  start,
  settings,
  help,
  doctors,
  reference,
  spelling,
  patients,
  record,
  documents,
  files,
  agreements,
  scanning,
  recordExport,
  labs,
  imaging,
  prescriptions,
  letters,
  patientApp,
  charts,
  billing,
  cns,
  agenda,
  video,
  invitations,
  mail,
  chat,
  messaging,
  healthnet,
  dictation,
  esante,
  portals,
  tasks,
  executors,
  backup,
  imports,
  exchange,
  dbEditor,
  remoteSupport,
  demo,
] as const;
