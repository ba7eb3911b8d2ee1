/*
 * Defines the operations that the screens call for AI dictation: settings and keys, tests of
 * models, speech sessions, fills and the usage log. Operations that change a setting or key answer
 * with the new state from stateOf. Keys are tried at their service before they are stored. A fill
 * passes through stoppable, then fill, which settles key and model and opens the log entry, then
 * runDictationFill. The helpers below the table are constants and functions that are used when an
 * operation runs, not while the table is built.
 */
import { z } from 'zod';
import {
  type AiDictationState,
  type FillRequest,
  type SpeechLog,
  speechModels,
} from '#shared/ai/dictation.ts';
import { aiProviders } from '#shared/ai/providers.ts';
import type { AiLogPatient } from '#shared/ai/usage-log.ts';
import {
  AiProviderError,
  checkModel,
  listModels,
  logApplied,
  logSpeechmaticsCheck,
  logSpeechmaticsSession,
  readLogEntry,
  readLogPage,
  startLog,
} from '../ai/ai.ts';
import { listOf, number, rowId } from '../core/calls/fields.ts';
import { requirePermission } from '../core/calls/permission.ts';
import { type Database, sql } from '../core/database.ts';
import { type Call, operation } from '../core/operation.ts';
import { desktop } from '../core/processes/desktop.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { fillInput, patientOf } from './fill/request.ts';
import { LONGEST_FILL_MS, runDictationFill, stopFill, stoppable } from './fill/run-fill.ts';
import { keyFor, keyHints, readKey, serviceKey, storeKey } from './keys.ts';
import { forgetLatestModels, type ModelChoice, resolveLatestModelCached } from './latest-model.ts';
import { changeAiDictationSetting, readAiDictationSettings, settingChange } from './settings.ts';
import { requestSpeechmaticsJwt, speechAddress } from './speech.ts';

const settings = { needs: 'settings.access', seconds: 135 } as const;
const dictating = { needs: 'patients.profile' } as const;

const provider = z.enum(aiProviders);
const fillId = z.string().min(1).max(100);
/**
 * Shared by sm-session and sm-log, so that both describe a session alike. The start needs an
 * offset or Z, because logSession converts it to UTC.
 */
const speechLog = {
  id: z.string().min(1).max(100),
  startedAt: z.iso.datetime({ offset: true }).max(40),
  model: z.enum(speechModels),
  language: z.string().max(20).default(''),
  patients: listOf(rowId).default([]),
};

/**
 * The keys appear as hints, so a full key doesn't go back to the screen.
 */
const stateOf = ({ db }: Pick<Call, 'db'>): AiDictationState => ({
  settings: readAiDictationSettings(db),
  keys: keyHints(db),
});

export const dictationOperations = {
  'ai-dictation/state': operation('POST ai-dictation/state', {
    needs: 'user',
    reads: 'settings',
    run: (_, call) => stateOf(call),
  }),

  'ai-dictation/set': operation('POST ai-dictation/set', {
    needs: 'settings.access',
    input: { change: settingChange },
    run({ change }, call) {
      changeAiDictationSetting(call, change);
      // What "latest" stands for is kept for up to a day. Forgetting it here makes the next use
      // look again, for whichever provider is now chosen.
      if (change.key === 'aiProvider' || change.key === 'aiModel') forgetLatestModels(call.db);
      return stateOf(call);
    },
  }),

  /** Keeps a key once the speech service has accepted it. */
  'ai-dictation/sm-key': operation('POST ai-dictation/sm-key', {
    ...settings,
    input: { key: serviceKey },
    async run({ key }, call) {
      const at = Date.now();
      // The duration is taken when the check is noted, so it covers the request. Null as error
      // means that the key was accepted.
      const check = (error: string | null) =>
        logSpeechmaticsCheck(call.doctor, { at, ms: Date.now() - at, error });
      // The failure is noted and thrown on, so storeKey below is not reached and a key stored
      // earlier stays in place.
      await requestSpeechmaticsJwt(key).catch((error) => {
        // A Refusal gives its own detail, or else its code. Any other error is noted just as
        // "failed".
        check(error instanceof Refusal ? String(error.detail.detail ?? error.code) : 'failed');
        throw error;
      });
      check(null);
      storeKey(call, 'speech', key);
      return stateOf(call);
    },
  }),

  /** Keeps a key once its provider has listed the models for it. */
  'ai-dictation/ai-key': operation('POST ai-dictation/ai-key', {
    ...settings,
    input: { provider, key: serviceKey },
    async run({ provider, key }, call) {
      const log = startLog(call.doctor, { kind: 'check', place: 'key', provider, modelAsked: '' });
      // failWith ends the log entry and refuses, so the lines below run only when the provider has
      // listed its models.
      await listModels(provider, key, log.trace).catch(failWith(log, provider));
      log.finish({ status: 'ok' });
      storeKey(call, provider, key);
      // What "latest" stood for was found with the earlier key, so it has to be found again with
      // this one.
      forgetLatestModels(call.db, provider);
      return stateOf(call);
    },
  }),

  'ai-dictation/ai-models': operation('POST ai-dictation/ai-models', {
    ...settings,
    input: { provider },
    async run({ provider }, call) {
      // Comes before startLog, so a missing key refuses without leaving a log entry open.
      const key = keyFor(call.db, provider);
      const log = startLog(call.doctor, { kind: 'models', place: 'models', provider, modelAsked: '' });
      const models = await listModels(provider, key, log.trace).catch(failWith(log, provider));
      log.finish({ status: 'ok', answer: models.map(({ id }) => id) });
      return models;
    },
  }),

  /** Tries a model, or the chosen one. The outcome is the answer, also if it is a failure. */
  'ai-dictation/ai-check': operation('POST ai-dictation/ai-check', {
    ...settings,
    input: { provider, model: z.string().trim().min(1).max(200).optional() },
    async run({ provider, model = '' }, call) {
      // The input can't be an empty text, so '' means that no model was given and the one in the
      // settings is tried.
      const asked = model || readAiDictationSettings(call.db).aiModels[provider];
      // readKey is used and not keyFor, because a missing key is an outcome to show here and not a
      // refusal.
      const key = readKey(call.db, provider);
      const choice: ModelChoice = { latest: asked === 'latest', alias: false, model: null, newest: null };
      if (!key) return { check: { ok: false, problem: 'nokey', message: null } as const, model: choice };
      if (asked === 'latest') {
        // True passes over the result held for the day, so the test is a new one or joins one
        // already running. The check is that of the newest model, while use may name an older one
        // that works: a failed check can come with a usable model.
        const { check, use } = await resolveLatestModelCached(call, provider, key, true);
        return { check, model: use };
      }
      const meta = { kind: 'check', place: 'model', provider, modelAsked: asked, modelUsed: asked } as const;
      const log = startLog(call.doctor, meta);
      const check = await checkModel(provider, key, asked, log.trace);
      log.finish(check.ok ? { status: 'ok' } : { status: 'error', error: check.message ?? check.problem });
      return { check, model: { ...choice, model: asked } };
    },
  }),

  /** Lets a window open one connection to the speech service. */
  'ai-dictation/sm-session': operation('POST ai-dictation/sm-session', {
    ...dictating,
    input: { log: z.object(speechLog).nullable().default(null) },
    async run({ log }, call) {
      // The key and the token come before the log entry, so a session that was refused is not
      // noted as open.
      const key = keyFor(call.db, 'speech');
      const { smAddress } = readAiDictationSettings(call.db);
      const jwt = await requestSpeechmaticsJwt(key);
      // Notes the session at its start, with no duration or transcript yet. The window reports
      // those later through sm-log.
      if (log) logSession(call, log, { ms: 0, end: 'open', error: null, transcript: '' });
      return { url: speechAddress(smAddress), jwt };
    },
  }),

  'ai-dictation/sm-log': operation('POST ai-dictation/sm-log', {
    ...dictating,
    input: {
      ...speechLog,
      ms: number,
      end: z.string().max(40).default(''),
      error: z.string().max(2000).nullable().default(null),
      transcript: z.string().max(400_000).default(''),
    },
    // The duration comes from the screen and is brought into range: -5 becomes 0, 1234.6 becomes
    // 1235, and more than a day becomes 86,400,000.
    run: ({ ms, end, error, transcript, ...log }, call) =>
      logSession(call, log, { ms: Math.min(Math.max(0, Math.round(ms)), DAY), end, error, transcript }),
  }),

  'ai-dictation/fill': operation('POST ai-dictation/fill', {
    ...dictating,
    input: fillInput,
    isStoppable: true,
    others: true,
    seconds: 135,
    // The fillId is the handle for stopping. A second fill of the same doctor with the same id
    // stops the first.
    run: (request, call) => stoppable(call, request.fillId, (stopped) => fill(request, call, stopped)),
  }),

  'ai-dictation/fill-stop': operation('POST ai-dictation/fill-stop', {
    ...dictating,
    input: { fillId },
    // The id is looked up together with the doctor, so this reaches the doctor's own fills, and it
    // does nothing if the fill has already ended.
    run: ({ fillId }, call) => stopFill(call, fillId),
  }),

  /** Notes in the usage log what the screen wrote of an answer. */
  'ai-dictation/fill-applied': operation('POST ai-dictation/fill-applied', {
    ...dictating,
    input: {
      fillId,
      applied: z.object({
        changed: z.boolean(),
        text: z.string().max(2000).default(''),
        detail: z.unknown().optional(),
      }),
    },
    run: ({ fillId, applied }, { doctor }) => logApplied(doctor, fillId, applied),
  }),

  'open-sound-settings': operation('desktop', {
    needs: 'user',
    input: { page: z.enum(['sound', 'microphone']) },
    run: ({ page }) => desktop().shell.openSettings(page),
  }),

  'ai-dictation/log': operation('POST ai-dictation/log', {
    needs: 'settings.access',
    input: {
      day: z.string().nullable().default(null),
      offset: number.default(0),
      limit: number.default(0),
    },
    run: (asked, { doctor }) => readLogPage(doctor, asked),
  }),

  'ai-dictation/log-entry': operation('POST ai-dictation/log-entry', {
    needs: 'settings.access',
    input: { day: z.string(), id: z.string() },
    async run(asked, call) {
      // The entry quotes what was said and what the record holds.
      requirePermission(call, 'patients.profile');
      // The log page needs access to the settings alone, but an entry needs the permission for
      // patients as well. An entry that isn't there is refused and not answered with null.
      return (await readLogEntry(call.doctor, asked)) ?? refuse('not_found');
    },
  }),
};

const DAY = 86_400_000;

async function fill(request: FillRequest, call: Call, stopped: AbortSignal) {
  // Comes first, so that a request without its own patient is refused before a key is read or a
  // provider called.
  const patient = patientOf(request);
  // Finding the newest model counts too.
  const timeout = AbortSignal.timeout(LONGEST_FILL_MS);
  const { aiProvider: provider, aiModels, recordAccess } = readAiDictationSettings(call.db);
  const key = keyFor(call.db, provider);
  const asked = aiModels[provider];
  // Finding the model isn't cut short by the timeout, but it uses up its time: after 20 seconds
  // here, 100 of the 120 are left for the fill.
  const model = asked === 'latest' ? await newestModel(call, provider, key) : asked;
  // A stop during the search for a model is noticed here. The log entry starts further down, so
  // such a fill leaves none.
  if (stopped.aborted) refuse('fill_stopped');
  const { slot, instructions, transcript, block } = request;
  // Holds both the model asked for and the one used, since "latest" alone wouldn't tell which
  // model answered.
  const meta = {
    kind: 'fill',
    patient: patientsOf(call.db, [patient.patientId])[0],
    place: slot.name,
    provider,
    modelAsked: asked,
    modelUsed: model,
    sent: { instructions, transcript, block, slot: slot.kind, recordAccess },
  } as const;
  // The entry gets the fillId, the same id under which fill-applied later reports what the screen
  // wrote.
  const log = startLog(call.doctor, meta, request.fillId);
  return runDictationFill(call, request, { provider, key, model, recordAccess, stopped, timeout, log });
}

/**
 * Accepts an older model when the newest one fails, and refuses only if none is left. The refusal
 * then carries the problem found with the newest model or with listing the models.
 */
async function newestModel(call: Call, provider: (typeof aiProviders)[number], key: string): Promise<string> {
  const { use, check } = await resolveLatestModelCached(call, provider, key);
  if (use.model) return use.model;
  const { problem, message: detail } = check.ok ? { problem: 'nomodel', message: null } : check;
  return refuse('ai_failed', { provider, problem, detail });
}

/** Ends a log entry with a failure, and refuses. */
const failWith = (log: ReturnType<typeof startLog>, provider: string) => (error: unknown) => {
  // An error that didn't come from the provider's side as an AiProviderError counts as a network
  // problem.
  const { problem, detail } = error instanceof AiProviderError ? error : { problem: 'network', detail: null };
  log.finish({ status: 'error', error: detail ?? problem });
  return refuse('ai_failed', { provider, problem, detail });
};

function logSession(
  { db, doctor }: Pick<Call, 'db' | 'doctor'>,
  { patients, ...log }: SpeechLog,
  end: { ms: number; end: string; error: string | null; transcript: string },
): void {
  // Brings the start to UTC: "2024-01-31T10:00:00+01:00" becomes "2024-01-31T09:00:00.000Z".
  const startedAt = new Date(log.startedAt).toISOString();
  logSpeechmaticsSession(doctor, {
    ...log,
    startedAt,
    patients: patientsOf(db, patients.slice(0, 12)),
    ...end,
  });
}

/**
 * Gives the patients in the order of the ids, which the query alone doesn't promise. Ids without a
 * row are left out, so the list can be shorter than asked, and fill gets undefined as its patient
 * if the row is missing.
 */
function patientsOf(db: Database, ids: readonly number[]): AiLogPatient[] {
  // Without coalesce a missing name would make the whole text null. A patient with only the
  // surname Muster gives "MUSTER", as trim takes off the space.
  const found = db.all<AiLogPatient>`
    SELECT id, trim(upper(coalesce(surname, '')) || ' ' || coalesce(name, '')) AS name
    FROM patients WHERE id IN ${sql.list([...ids])}`;
  return ids.flatMap((id) => found.find((patient) => patient.id === id) ?? []);
}
