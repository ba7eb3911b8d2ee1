/** What every window shows of a task. Times are ISO 8601 texts in UTC with milliseconds. */
export interface TaskRecord {
  uuid: string;
  /** The doctor whose database holds the task. */
  doctorCode: string;
  changeNo: number;
  boardUuid: string;
  columnUuid: string;
  /** A document's own title comes before the task's. */
  title: string;
  source: TaskSource;
  patient: TaskPatient | null;
  document: TaskDocument | null;
  assigneeUuid: string | null;
  assigneeName: string | null;
  assigneeAi: boolean;
  /** The AI instruction that the task was given under. */
  instructionUuid: string | null;
  aiState: AiState | null;
  aiClaimedAt: string | null;
  assignedByUuid: string | null;
  assignedByName: string | null;
  assignedAt: string | null;
  createdByUuid: string | null;
  createdByName: string | null;
  createdAt: string;
  updatedAt: string | null;
  doneAt: string | null;
  doneByUuid: string | null;
  doneByName: string | null;
  dueAt: string | null;
  /** The task stays off the open lists until then. */
  showAt: string | null;
  repeat: RepeatRule | null;
  linkedFromUuid: string | null;
  /** Label uuids, in the order in which they were added. */
  labels: string[];
  labSummary: LabSummary | null;
  /** The pages of a scan that are filed in records already. */
  scanFiledPages: number[];
  /** The note that the task wrote into its patient's record, as long as it is there. */
  consultationId: number | null;
  commentsCount: number;
  attachmentsCount: number;
  /** When the notice of its document arrived, for a listing that asks for it. */
  regiboxNotifiedAt?: string | null;
}

export const taskSources = ['manual', 'regibox', 'scan', 'dossier', 'ai', 'followup'] as const;
export type TaskSource = (typeof taskSources)[number];

export const aiStates = ['queued', 'running', 'done'] as const;
export type AiState = (typeof aiStates)[number];

export interface TaskPatient {
  id: number;
  surname: string | null;
  name: string | null;
  maidenName: string | null;
  birthDate: string | null;
  matricule: string | null;
}

export interface TaskDocument {
  fileId: number;
  name: string;
  type: string | null;
  title: string | null;
  source: string | null;
  /** The label of the file. */
  contentType: number | null;
  receivedAt: string | null;
  /** The laboratory's reference. */
  reference: string | null;
  status: string | null;
  /** The laboratory hasn't finished the result. */
  partial: boolean;
  labTitles: string[];
  /** The file is gone; the task still knows its name. */
  missing: boolean;
}

/** The abnormal values of a lab result, as its card shows them. */
export interface LabSummary {
  xmlFileId: number | null;
  count: number;
  first: { name: string; value: string; unit: string; alarm: string; flag: string }[];
  /** Whom the result names, for a task without a patient. */
  who: { surname: string; name: string; matricule: string } | null;
  unreadable?: true;
}

export interface RepeatRule {
  /** Every so many units. */
  n: number;
  unit: 'day' | 'week' | 'month' | 'year';
  /** The day of the month on which the task was first shown, so that the 31st comes back after February. */
  day?: number;
  /** The next task, once it exists. */
  nextUuid?: string;
}

export interface TaskDocumentDetail extends TaskDocument {
  description: string | null;
  childFileId: number | null;
  childType: string | null;
  hasLabData: boolean | null;
  hasOcrText: boolean;
}

export interface TaskDetail extends Omit<TaskRecord, 'patient' | 'document'> {
  patient: (TaskPatient & { phone: string | null; email: string | null; appAccount: boolean }) | null;
  /** For a result without a patient: the cards that may be the person's whom it names. */
  likelyPatients: number[];
  /** The one that gives the task its title and description. */
  document: TaskDocumentDetail | null;
  /** The other results of the same request: laboratories send its parts one by one. */
  furtherDocuments: TaskDocumentDetail[];
  description: string;
  /** The task is on its way to another doctor, and can't be changed. */
  moving: boolean;
  comments: TaskComment[];
  history: TaskComment[];
  attachments: TaskAttachment[];
  linkedFrom: LinkedTask | null;
  linked: LinkedTask[];
}

export interface TaskComment {
  id: number;
  kind: 'person' | 'ai' | 'system';
  authorUuid: string | null;
  authorName: string | null;
  /** For a "system" comment the JSON of a `TaskEvent`. */
  text: string;
  /** The AI has read the patient's record and may quote it, and the reader may not read records. */
  isHidden?: true;
  createdAt: string;
  attachments: TaskAttachment[];
}

/** What happened to a task, as its history keeps it. */
export type TaskEvent =
  | { key: 'patientChanged'; params: Record<string, string> }
  | { key: 'pagesFiled'; params: { p: string; pages: string; who: string; toDoctor: string; toUuid: string } }
  | { key: 'appointmentBooked'; params: { at: string; with: string } }
  | { key: 'resultCompleted'; params?: undefined };

export interface TaskAttachment {
  id: number;
  commentId: number | null;
  name: string;
  type: string | null;
  size: number;
  addedByUuid: string | null;
  addedByName: string | null;
  createdAt: string | null;
}

export type LinkedTask = Pick<TaskRecord, 'uuid' | 'title' | 'doneAt'>;

export interface TaskCounts {
  open: number;
  mine: number;
  aiWaiting: number;
  scheduled: number;
  /** What the rail shows: one's own tasks, or all where nobody signs in. */
  badge: number;
  nextShowAt: string | null;
}

/** The open tasks since a change number: the changes, or everything if the removals since then aren't known. */
export interface TaskListDelta {
  tasks: TaskRecord[];
  removed: string[];
  changeNo: number;
  /** The opening of the database in which the change number counts. */
  opening: string;
  full: boolean;
}

export interface TaskPerson {
  /** The same at all doctors of the practice. */
  uuid: string;
  userId: number;
  name: string | null;
}

/** Who changes a task. A "result" is a lab result that arrives. */
export interface TaskAuthor {
  kind: 'person' | 'ai' | 'result';
  uuid: string | null;
  name: string | null;
}
/** For what happens without a person, such as a document that is filed elsewhere. */
export const nobody: TaskAuthor = { kind: 'person', uuid: null, name: null };

/** Two values of the people filter that are no person: the AI, and nobody. */
export const AI_TASKS = 'ai';
export const UNASSIGNED_TASKS = 'none';

export const LONGEST_TITLE = 300;
export const LONGEST_DESCRIPTION = 20_000;
/** An AI that hasn't reported for so long has stopped; its task can be taken over. */
export const AI_CLAIM_STALE_MS = 15 * 60_000;

export const isShown = (task: Pick<TaskRecord, 'showAt'>, now: string): boolean =>
  !task.showAt || task.showAt <= now;
