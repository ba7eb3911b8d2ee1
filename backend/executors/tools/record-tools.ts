/*
 * Gives an AI client three ways to read patient data: the record behind a claimed task, the record
 * of the patient open on this computer, and a single document. Both record tools end in
 * recordAnswer, which notes the file links of the answer in the shared map `listed`.
 * get_file_content then reads a document only if the same executor has an entry for it, so a
 * record has to be read before its documents. The map lives in the memory of the process: after a
 * restart, or once an entry is dropped, the record must be read again.
 */
import { z } from 'zod';
import { asArray, asObject } from '#shared/json.ts';
import {
  buildRecordReadAnswer,
  fileAnswer,
  parseRecordPeriod,
  type RecordPeriod,
  type RecordReadResult,
  readFileForAi,
  readPatientRecordForAi,
  tool,
} from '../../ai/ai.ts';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import { asExecutor } from '../executor-call.ts';
import { findOpenPatient } from '../open-patient.ts';
import { instructionView, readBoard } from './board.ts';
import { heldClaimOf, requireOwnTask } from './claims.ts';
import { type TaskRun, type ToolContext, toolError } from './context.ts';
import { answerOf, taskId } from './task-tools.ts';

/**
 * Goes into the descriptions of both record tools, so the names since, before and complete_since
 * must stay the same as the fields of `period` and of the answer.
 */
const PERIOD_TEXT =
  'The patient card and the fixed data come in full; the history covers the last 12 months by default, and the answer counts what is older (older): to read it, call again with since (a date, or "all"). A long answer stops at complete_since: call again with before set to that date for the rest.';

const period = {
  since: z
    .string()
    .optional()
    .describe(
      'Optional: the history from this date on, like "2023-01-31", or "all" for the whole history. Without it, the last 12 months.',
    ),
  before: z
    .string()
    .optional()
    .describe(
      'Optional: only the history before this date, to go on where an answer stopped (its complete_since).',
    ),
};

/**
 * parseRecordPeriod reports bad input by returning an object with an error. Here that becomes a
 * tool error, so the callers go on with a usable period.
 */
const requirePeriod = (given: object): RecordPeriod => {
  const read = parseRecordPeriod(given);
  return 'error' in read ? toolError(read.error) : read;
};

/** The documents that each executor has been shown in a record, with the task for which it read them. */
const listed = new Map<string, TaskRun | undefined>();
/**
 * Counts the entries of all executors together, so one that reads a lot can push out the older
 * entries of another.
 */
const MOST_LISTED = 50_000;
/**
 * The space separates executor and url, and forgetListedFiles relies on it: the prefix "ab "
 * leaves the entries of an executor "abc" alone.
 */
const fileKey = (executor: string, url: string) => `${executor} ${url}`;

/**
 * Adds the answer's links to `listed` for this executor. A link listed again takes the run of the
 * latest reading, even if that is undefined because no task was involved.
 */
function listFiles(executor: string, answer: Record<string, unknown>, run: TaskRun | undefined): void {
  // Only the list's own links count: a text in the record may name another patient's document.
  const items = [...asArray(answer.documents), ...asArray(answer.lab_results)].map(asObject);
  for (const { file } of items) {
    // An entry without a link has nothing that could be opened later.
    if (!file) continue;
    // A plain set would leave an existing key at its old place in the map. Deleting it first moves
    // it to the end, so the loop below treats it as recent.
    listed.delete(fileKey(executor, String(file)));
    listed.set(fileKey(executor, String(file)), run);
  }
  // A Map iterates in insertion order and allows deletion on the way, so the oldest entries go
  // first: with 50,003 entries, three are deleted and the fourth pass stops.
  for (const key of listed.keys()) {
    if (listed.size <= MOST_LISTED) break;
    listed.delete(key);
  }
}

/** The run in which a listed document was found, for the journal. */
export const runOfFile = (executor: string, url: string): TaskRun | undefined =>
  listed.get(fileKey(executor, url));

/**
 * Afterwards get_file_content refuses this executor's documents until a record tool lists them
 * again.
 */
export function forgetListedFiles(executor: string): void {
  for (const key of listed.keys()) if (key.startsWith(`${executor} `)) listed.delete(key);
}

/**
 * The links are taken from the built answer and not from the raw record, so a document that the
 * answer does not show is not opened up by it.
 */
function recordAnswer(
  context: ToolContext,
  record: RecordReadResult,
  period: RecordPeriod,
  toolName: string,
  run?: TaskRun,
) {
  const answer = buildRecordReadAnswer(record, period, toolName);
  listFiles(context.executor, answer, run);
  return answerOf(answer);
}

/**
 * Rebuilds a url from the parts the client passes. The result must equal the link in the record
 * answer character for character, since both serve as map keys. Number drops leading zeros: fileId
 * "0042" with doctorId " 7 " ends in /7/42.
 */
export const fileUrlOf = ({ fileId, doctorId }: { fileId: number | string; doctorId?: string }): string =>
  `mcp://file/${doctorId?.trim() ?? ''}/${Number(fileId)}`;

export const recordTools = [
  tool('get_patient_record', {
    title: 'Read the patient record',
    description: `Reads the record of the patient of a task you have claimed, at the doctors who have this patient: the patient card, fixed data (problems, chronic treatments, allergies, history and so on), then the history, newest first: consultations with their fields, laboratory results with their values, prescribed medicines, texts (letters, prescriptions) and documents with their title, date, kind and url; read a document with get_file_content. ${PERIOD_TEXT} Use it only when the task’s instruction, written by the practice, asks for the patient’s record. Read-only.`,
    hints: 'read',
    offered: ['runner', 'mcp'],
    input: { task_id: taskId, ...period },
    async run({ task_id, ...given }, context: ToolContext) {
      // A bad date is refused here, before the task, the board or the record is read.
      const wanted = requirePeriod(given);
      // A task can be the caller's own without a claim, for example one it created, hence the
      // separate check of claimedAt.
      const { task, doctor, claimedAt, taskId } = await requireOwnTask(context, task_id);
      if (!claimedAt) toolError('Claim this task with claim_task first.');
      const board = await readBoard(context.call);
      const instruction = board.settings.instructions.find(({ uuid }) => uuid === task.instructionUuid);
      // The instruction must still be on the board, must not be a shipped one and must have a
      // text. Failing one of these refuses the call before any patient data is read.
      if (!instruction || instruction.shipped || !instructionView(board, instruction.uuid)?.text)
        toolError(
          'Only an instruction written by the practice can ask for the patient’s record, and the instruction of this task does not.',
        );
      const patientId = task.patient?.id ?? toolError('This task has no patient.');
      const record = await asExecutor(context.executor, doctor, (call) =>
        readPatientRecordForAi(call, patientId, wanted),
      );
      // The runId of the held claim ties the listed documents to this run. Without a held claim,
      // run is undefined and the documents are listed without a task.
      const claim = heldClaimOf(context, taskId);
      const run = claim && { doctor, uuid: task.uuid, runId: claim.runId };
      return recordAnswer(context, record, wanted, 'get_patient_record', run);
    },
  }),

  tool('get_current_patient_data', {
    title: 'Read the record of the open patient',
    description: `Reads the record of the current patient: the patient card (name, birth date, sex, matricule); fixed data (problems, chronic treatments, allergies, history and so on); drafts of fields not saved yet; then the history, newest first: consultations with their fields, laboratory results with their values, prescribed medicines, texts (letters, prescriptions) and documents with their title, date, kind and url mcp://file/DOCTOR_ID/FILE_ID (mcp://file/FILE_ID when there is a single doctor). ${PERIOD_TEXT} Read a document with get_file_content, with the FILE_ID and DOCTOR_ID of its url: each doctor of the practice numbers files separately. In laboratory values, "[alarme labo : X]" is the laboratory's own Alarm mark copied verbatim from its file; Vuzo adds no judgment and does not compare values with reference ranges.`,
    hints: 'read',
    offered: ['mcp'],
    input: period,
    async run(given, context: ToolContext) {
      const wanted = requirePeriod(given);
      const open = (await findOpenPatient()) ?? toolError(NOBODY_OPEN);
      const record = await open.asHisReader((call) => readPatientRecordForAi(call, open.patientId, wanted));
      // Somebody may have gone on to another patient meanwhile.
      const still = await findOpenPatient();
      // The doctor is compared too, because patient ids are given per doctor: 12 at one doctor and
      // 12 at another are different records. If nobody is open any more, the first comparison
      // already refuses.
      if (still?.patientId !== open.patientId || still.doctorCode !== open.doctorCode) toolError(NOBODY_OPEN);
      return recordAnswer(context, record, wanted, 'get_current_patient_data');
    },
  }),

  tool('get_file_content', {
    title: 'Read a document',
    description:
      'Reads a document of the patient record by its url mcp://file/DOCTOR_ID/FILE_ID, in a form you read yourself: a PDF as its text page by page (for a scan, the text Vuzo recognized, or pictures of its pages), a picture as an image, laboratory results as their values, a Word, RTF, HTML or text file as its text. Other kinds of files (DICOM images, spreadsheets, archives) cannot be read. A long text comes in parts: the answer says when there is a next part. No program needs to be run to read the answer.',
    hints: 'read',
    offered: ['runner', 'mcp'],
    input: {
      fileId: z
        .union(
          [
            z.number().int(),
            z
              .string()
              .trim()
              .regex(/^\d{1,12}$/),
          ],
          'fileId is required and must be a number',
        )
        .describe('FILE_ID of the url of the document'),
      doctorId: z
        .string()
        .optional()
        .describe(
          'DOCTOR_ID of the url of the document: each doctor of the practice numbers files separately. Omit it when the url has no doctor',
        ),
      part: z
        .number()
        .int()
        .min(1)
        .optional()
        .describe(
          'Optional: which part of a long text to read (from 1), as the previous answer says. Without it, the first part.',
        ),
    },
    async run({ part, ...named }, { executor, call }: ToolContext) {
      const url = fileUrlOf(named);
      const doctor = DoctorCode.parse(named.doctorId);
      // Asks with has and not with get: a document listed by get_current_patient_data has an entry
      // whose value is undefined.
      if (!doctor || !listed.has(fileKey(executor, url)))
        toolError(
          'This file cannot be read here: get_file_content reads only a file that get_patient_record or get_current_patient_data listed, with the doctorId of its url mcp://file/DOCTOR_ID/FILE_ID.',
        );
      // Goes to the doctor named in the url, since the same file number can exist at several
      // doctors.
      const content = await call.ask(readFileForAi, { fileId: Number(named.fileId) }, doctor);
      return content.kind === 'missing'
        ? toolError(
            'File not found or could not be retrieved. For a URL mcp://file/DOCTOR_ID/FILE_ID, pass DOCTOR_ID as doctorId',
          )
        : fileAnswer(url, content, part);
    },
  }),
];

/**
 * May stand below the tools that use it, because they read it when they run, after the module has
 * loaded.
 */
const NOBODY_OPEN = 'No patient is open in Vuzo on this computer now. Ask the user to open one.';
