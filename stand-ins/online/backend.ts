import { EventEmitter } from 'node:events';
import type { Handler } from '../harness.ts';
import { CallServer } from '../video/call-server.ts';
import { activationRoutes } from './activation.ts';
import { agendaRoutes } from './agenda.ts';
import { agreementRoutes } from './agreements.ts';
import { ChatService, chatRoutes } from './chat.ts';
import { doctenaRoutes } from './doctena.ts';
import { documentRoutes, type PatientDocument } from './documents.ts';
import { familyRoutes } from './families.ts';
import { importRoutes } from './import.ts';
import { inviteRoutes } from './invites.ts';
import { manageRoutes } from './manage.ts';
import { type OcrService, ocrRoutes } from './ocr.ts';
import { ticketRoutes } from './relay.ts';
import { type Routes, refusal } from './routes.ts';
import { videoRoutes } from './video.ts';
import { waitingRoutes } from './waiting.ts';

/** A doctor of the maker's register. */
export interface RegisteredDoctor {
  id: number;
  name: string;
  activationCode: string;
  /** Known once the doctor has activated the online agenda. `publicKey` is the one that patients seal for. */
  secretPublicKey?: string;
  publicKey?: string;
  /** The types of the agreements that the doctor has signed. */
  signed?: string[];
}

/** A user of the patient app. The stand-in holds the private key, to open what the practice sealed. */
export interface AppAccount {
  id: number;
  firstName: string;
  lastName: string;
  matricule?: string;
  birthDate?: string;
  phone?: string;
  email?: string;
  /** In one line. */
  address?: string;
  publicKey: string;
  privateKey: string;
  family?: { patientId: number; relationshipType: string }[];
  /** The card that a practice linked to the account, by the doctor's id. */
  cards?: Record<number, number | null>;
  /** Its conversations are still there. */
  hasLeft?: boolean;
}

/** A row of the agenda under its field names on the wire. Ids are unique per table, across doctors. */
// biome-ignore lint/suspicious/noExplicitAny: the service's fields are read as they come
export type AgendaRow = { id: number; doctorId: number } & Record<string, any>;

export const agendaTables = () => ({
  practices: [] as AgendaRow[],
  persons: [] as AgendaRow[],
  reasons: [] as AgendaRow[],
  noteTypes: [] as AgendaRow[],
  workingHours: [] as AgendaRow[],
  exceptions: [] as AgendaRow[],
  tempPatients: [] as AgendaRow[],
  appointments: [] as AgendaRow[],
  /** What was booked at the outside platform. */
  doctenaAppointments: [] as AgendaRow[],
});

export class Backend {
  doctors: RegisteredDoctor[] = [];
  accounts: AppAccount[] = [];
  /** What practices have sent to patients. */
  documents: PatientDocument[] = [];
  agenda = agendaTables();
  chat = new ChatService(this);
  /** The video consultations that are going on. */
  calls = new CallServer();
  /** The ids of imported rows, by import, doctor, list and local id. */
  imported: Record<string, number> = {};
  ocr?: Partial<OcrService>;
  /** Doctors have sent reminders and invitations before, so that the demo's pages aren't empty. */
  hasHistory = false;
  /** Answers every request with 503. */
  isDown = false;
  /** "doctor" events carry a doctor's id and the live event to push to his practice. */
  events = new EventEmitter<{
    doctor: [doctorId: number, event: { type: string; [field: string]: unknown }];
    /** A practice has subscribed to a doctor's live events. */
    followed: [doctorId: number];
  }>();
  /** Takes the place of a mail server. */
  sendMail: (mail: { to: string; subject: string; code?: string }) => void = () => {};
  /** What a patient's app says when a document comes or goes. */
  notifyPatient: (account: AppAccount, message: string) => void = () => {};
  /** Sent for every signature, in place of a random code. */
  signatureCode?: string;
  lastId = 1000;

  constructor(options: Partial<Backend> = {}) {
    Object.assign(this, options);
  }

  nextId(): number {
    this.lastId += 1;
    return this.lastId;
  }
}

/** The maker's online backend. Pass a `Backend` to keep its state in hand. */
export function onlineBackend(options: Partial<Backend> = {}): Handler {
  const backend = options instanceof Backend ? options : new Backend(options);
  const all: Routes = {
    ...agreementRoutes(backend),
    ...ocrRoutes(backend),
    ...agendaRoutes(backend),
    ...doctenaRoutes(backend),
    ...ticketRoutes(),
    ...activationRoutes(backend),
    ...importRoutes(backend),
    ...manageRoutes(backend),
    ...documentRoutes(backend),
    ...waitingRoutes(backend),
    ...videoRoutes(backend),
    ...familyRoutes(backend),
    ...inviteRoutes(backend),
    ...chatRoutes(backend),
  };
  const parameters = (route: string) => route.split(':').length;
  const routes = Object.entries(all)
    // "/appointments/waiting" comes before "/appointments/:id".
    .sort(([one], [other]) => parameters(one) - parameters(other))
    .map(([route, answer]) => {
      const pattern = route.replace(/[.*+?^$()]/g, '\\$&').replace(/:(\w+)/g, '(?<$1>[^/]+)');
      return { pattern: new RegExp(`^${pattern}$`), answer };
    });
  return (request) => {
    if (backend.isDown) return { status: 503 };
    const key = request.headers['x-doctor-secret-pubkey'];
    const doctor = key ? backend.doctors.find(({ secretPublicKey }) => secretPublicKey === key) : undefined;
    if (key && !doctor) return refusal(401, 'Unknown doctor key');
    for (const { pattern, answer } of routes) {
      const match = pattern.exec(`${request.method} ${request.url.pathname}`);
      if (match) return answer({ ...request, params: match.groups ?? {} }, doctor);
    }
  };
}
