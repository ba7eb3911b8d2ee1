import type { PrescribedAct } from './config.ts';

/* What the back end hands to the screens. Days are "YYYY-MM-DD", amounts euros with two decimals. */

export const courseStatuses = [
  'draft',
  'tosend',
  'queued',
  'sent',
  'ok',
  'sus',
  'ko',
  'done',
  'closed',
] as const;
/** "sus" is a request that the CNS has suspended, "ko" one that it has refused; "closed" is filed away. */
export type CourseStatus = (typeof courseStatuses)[number];

export interface Accident {
  number: string;
  date: string;
}

/** A prescription, with the course of sessions that it opens. */
export interface OrdonnanceRecord {
  id: number;
  patientId: number;
  /** "cns": the practice asks for the title. "titre": the patient has one already. */
  source: 'cns' | 'titre';
  /** Who asked for a title that was typed in: "patient" or "other". */
  titreBy: string | null;
  date: string | null;
  /** "TI" is an initial treatment, "TP" its extension. */
  type: 'TI' | 'TP' | null;
  prescriberCode: string;
  prescriberName: string;
  prescriberAddress: string;
  pathologies: string[];
  actes: PrescribedAct[];
  accident: Accident | null;
  status: CourseStatus;
  scanFileId: number | null;
  scanUuid: string | null;
  /** The reference of the last request. */
  reference: string | null;
  sentAt: string | null;
  /** Why the request didn't leave, or "healthnet:fileRejected" and the CNS's reason on the next lines. */
  sendError: string | null;
  reply: HealthNetReply | null;
  replyAt: string | null;
  /** Earlier replies, and those that came too late, the newest first. */
  replyHistory: HealthNetReply[];
  reports: Partial<Record<ReportKind, Record<string, string>>>;
  invalidation: { mode: FinishMode; date?: string | null } | null;
  sessions: HealthNetSession[];
}

/** The dietetic reports to the prescriber: the initial and the final one. */
export type ReportKind = 'rap1' | 'rap2';

export const finishModes = ['all', 'partial', 'replaced'] as const;
/** How a course ended: all sessions held, some of them, or replaced by another prescription. */
export type FinishMode = (typeof finishModes)[number];

export interface HealthNetSession {
  id: number;
  ordonnanceId: number;
  date: string;
  /** The code of the act or the indemnity. */
  acte: string;
  isIndemnity: boolean;
  /** Only an indemnity has one: an act is priced when it is billed. */
  amount: number | null;
  lieu: string;
  consultationId: number | null;
  /** The classic invoice that bills it to the patient. */
  privateInvoiceId: number | null;
  memoId: number | null;
  memoNumber: number | null;
  /** What was measured at the visit. */
  measures: SessionMeasures | null;
}

export type SessionMeasures = Record<'poids' | 'taille' | 'tour' | 'imc', string>;

export interface HealthNetReply {
  /** "ACC" accepted, "SUS" suspended, any other refused. */
  decision: string;
  titre: string;
  entryDate: string | null;
  sentDate: string | null;
  decisionDate: string | null;
  validFrom: string | null;
  validTo: string | null;
  taux: number;
  anomalies: HealthNetAnomaly[];
  lines: HealthNetReplyLine[];
  /** The request that it answers. */
  reference?: string;
}

export interface HealthNetReplyLine {
  reference: string;
  code: string;
  requested: number;
  authorized: number;
  taux: number;
  accident: boolean;
  anomalies: HealthNetAnomaly[];
}

export interface HealthNetAnomaly {
  type?: string;
  code?: string;
  motif?: string;
}

/** "TP": the CNS pays its share. "PD": the patient pays. "BILL": the patient pays what the CNS has refused. */
export type MemoMode = 'TP' | 'PD' | 'BILL';

export interface HealthNetMemo {
  id: number;
  number: number;
  patientId: number;
  ordonnanceId: number | null;
  mode: MemoMode;
  date: string;
  titre: string;
  taux: number;
  prescriberCode: string;
  ordonnanceDate: string | null;
  accident: Accident | null;
  paidAt: string | null;
  paymentMethod: string | null;
  /** The billing file that carries it, and a rejected one that did. */
  fileId: number | null;
  rejectedFileId: number | null;
  /** The memo of which this one bills lines again, to the CNS or to the patient. */
  rebillOf: number | null;
  rebilled: boolean;
  classed: boolean;
  billedPatient: boolean;
  refusal: string | null;
  finalDecisionDate: string | null;
  rappel1At: string | null;
  rappel2At: string | null;
  tribunalAt: string | null;
  deletedAt: string | null;
  lines: HealthNetMemoLine[];
}

export interface HealthNetMemoLine {
  id: number;
  sessionId: number | null;
  reference: string;
  date: string;
  code: string;
  lieu: string | null;
  isIndemnity: boolean;
  brut: number;
  /** What the CNS is asked for, and what the patient owes. */
  net: number;
  part: number;
  /** What the CNS has paid; null until it has answered. */
  paid: number | null;
  anomalies: HealthNetAnomaly[];
}

export interface HealthNetFile {
  id: number;
  kind: 'DEMAUT' | 'RETAUT' | 'FAC' | 'RETFAC';
  direction: 'up' | 'down';
  name: string;
  period: string | null;
  reference: string | null;
  ordonnanceId: number | null;
  state: 'queued' | 'sent' | 'replied' | 'rejected' | 'unmatched' | 'error';
  sentAt: string | null;
  ackAt: string | null;
  replyAt: string | null;
  rejectReason: string | null;
  totals: { count: number; brut: number; net: number } | null;
  extras: HealthNetExtras | null;
  createdAt: string;
  patientName: string | null;
  /** Where a queued billing file stands: its memos can be changed until it begins to leave. */
  upload: FileUpload;
}

/**
 * "waiting": nothing has left. "leaving": it is being sent, or will be sent again by itself. "unknown": only the CNS
 * knows whether it arrived. "stopped": the user must
 * decide or correct something first, which `rejectReason` names.
 */
export type FileUpload = 'waiting' | 'leaving' | 'unknown' | 'stopped' | 'done';

/** What a billing reply corrects, each with its reference. */
export interface HealthNetExtras extends Record<ExtraKind, { reference: string; net: number }[]> {
  /** The day on which the CNS sent the reply. */
  sentDate?: string | null;
  /** All that the CNS has paid for the file. */
  paid?: number;
  /** The numbers of memos that were sent again, changed or deleted before this reply came. */
  sentTwice?: number[];
}
export type ExtraKind = 'ajouts' | 'stornos' | 'acomptes' | 'recouvrements';

export interface HealthNetPatient {
  id: number;
  surname: string;
  maidenName: string;
  name: string;
  matricule: string;
  birthDate: string | null;
  address: string;
  houseNumber: string;
  postalCode: string;
  city: string;
  country: string;
  email: string;
  phone: string;
  insurance: string;
  additionalInsurance: string;
}

export interface HealthNetConnection {
  server: string;
  username: string;
  associationCode: string;
  hasPassword: boolean;
  lastOkAt: string | null;
  /** The code of the last failed run: see `exchangeProblems`. */
  lastError: string | null;
}

/** What `healthnet/patient` answers. */
export interface HealthNetPatientData {
  patient: HealthNetPatient | null;
  ordonnances: OrdonnanceRecord[];
  memos: HealthNetMemo[];
  files: HealthNetFile[];
  /** The code under which the practice's files are sent. */
  billerCode: string;
  /** The patient's active problems. */
  problems: string;
}
