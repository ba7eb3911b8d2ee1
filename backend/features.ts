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
import { errorReports } from './error-reports/feature.ts';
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
import { recordExport } from './record-export/feature.ts';
import { reference } from './reference/feature.ts';
import { remoteSupport } from './remote-support/feature.ts';
import { scanning } from './scanning/feature.ts';
import { server } from './server/feature.ts';
import { sessions } from './sessions/feature.ts';
import { spelling } from './spelling/feature.ts';
import { tasks } from './tasks/feature.ts';
import { updates } from './updates/feature.ts';
import { users } from './users/feature.ts';
import { video } from './video/feature.ts';
import { windowsService } from './windows-service/feature.ts';
import { workstation } from './workstation/feature.ts';

/** The features, in the order in which they start. A feature imports only those before it; `server` stays last. */
// biome-ignore format: one line per feature keeps merges simple
export const features = [
  workstation,    // this computer's role, language and server connection
  errorReports,   // errors told to the maker, and his notices
  printing,       // printers, and the image that signs papers
  doctors,        // their cards, accounts and certificates
  users,          // people, passwords and rights
  sessions,       // who is signed in at which window
  online,         // the online backend and its live events
  agreements,     // what a doctor signs before he uses online services
  reference,      // lists of medicines, analyses, diagnoses and addresses
  spelling,       // the spelling checker
  patients,       // cards, families, search, and who is the same person
  record,         // the consultations, fixed texts and history of a patient
  documents,      // certificates, requests and other printed forms
  files,          // patients' documents, stored as files
  scanning,       // scanners and text recognition
  labs,           // laboratory results, from Regibox or by hand
  imaging,        // images from devices and dental programs
  prescriptions,  // prescriptions and the medicines taken
  letters,        // letters to colleagues, and their templates
  patientApp,     // what patients get in their app
  agenda,         // appointments and the waiting room, here and online
  video,          // video consultations
  invitations,    // inviting patients to the app
  billing,        // invoices, estimates, payments and statements
  cns,            // the health fund: direct payment and documents
  mail,           // the practice's mailboxes
  esante,         // the national shared record and the doctor's card
  chat,           // messages with patients
  messaging,      // messages with colleagues and support
  healthnet,      // what paramedical practices exchange with the health fund
  portals,        // the eHealth agency's websites, signed in
  charts,         // growth, lab values and gums over time
  ai,             // language models and their tools
  dictation,      // speech into text and fields
  tasks,          // the practice's task board
  executors,      // AIs that work through the tasks
  backup,         // backups, copies and restoring
  imports,        // moving in from another program
  exchange,       // records handed to a colleague as a file
  recordExport,   // a patient's record as PDF or Word
  dbEditor,       // the database, table by table
  demo,           // the practice to try
  updates,        // new versions
  windowsService, // the server as a Windows service
  remoteSupport,  // letting support see and use a screen
  server,         // the port at which other workstations reach a doctor
] as const;
