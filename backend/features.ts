import { agenda } from './agenda/feature.ts';
import { agreements } from './agreements/feature.ts';
import { ai } from './ai/feature.ts';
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
import { dossier } from './dossier/feature.ts';
import { esante } from './esante/feature.ts';
import { exchange } from './exchange/feature.ts';
import { executors } from './executors/feature.ts';
import { files } from './files/feature.ts';
import { healthnet } from './healthnet/feature.ts';
import { imaging } from './imaging/feature.ts';
import { imports } from './imports/feature.ts';
import { invitations } from './invitations/feature.ts';
import { labs } from './labs/feature.ts';
import { letters } from './letters/feature.ts';
import { mail } from './mail/feature.ts';
import { messaging } from './messaging/feature.ts';
import { online } from './online/feature.ts';
import { patientApp } from './patient-app/feature.ts';
import { patients } from './patients/feature.ts';
import { portals } from './portals/feature.ts';
import { prescriptions } from './prescriptions/feature.ts';
import { printing } from './printing/feature.ts';
import { record } from './record/feature.ts';
import { reference } from './reference/feature.ts';
import { remoteSupport } from './remote-support/feature.ts';
import { reports } from './reports/feature.ts';
import { scanning } from './scanning/feature.ts';
import { server } from './server/feature.ts';
import { service } from './service/feature.ts';
import { sessions } from './sessions/feature.ts';
import { spelling } from './spelling/feature.ts';
import { tasks } from './tasks/feature.ts';
import { updates } from './updates/feature.ts';
import { users } from './users/feature.ts';
import { video } from './video/feature.ts';
import { workstation } from './workstation/feature.ts';

/** The features, in the order in which they start. A feature imports only those before it; `server` stays last. */
// biome-ignore format: one line per feature keeps merges simple
export const features = [
  workstation,
  reports,
  printing,
  doctors,
  users,
  sessions,
  online,
  agreements,
  reference,
  spelling,
  patients,
  record,
  documents,
  files,
  scanning,
  labs,
  imaging,
  prescriptions,
  letters,
  patientApp,
  agenda,
  video,
  invitations,
  billing,
  cns,
  mail,
  esante,
  chat,
  messaging,
  healthnet,
  portals,
  charts,
  ai,
  dictation,
  tasks,
  executors,
  backup,
  imports,
  exchange,
  dossier,
  dbEditor,
  demo,
  updates,
  service,
  remoteSupport,
  server,
] as const;
