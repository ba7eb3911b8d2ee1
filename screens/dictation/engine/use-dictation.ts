/*
 * Gives components the dictation and the fills of the signed-in user at the current doctor, and
 * connects both to the microphone, the server and the notices. The hooks find their pair of
 * engines in a map of the module, so the pair outlives the component that asked for it. A fill
 * waits for the dictation, reads the conversation again, builds its request from it and sends it.
 */
import i18next from 'i18next';
import { notifyWarning } from '../../data/notifications.ts';
import { useSlice } from '../../data/observable.ts';
import { fetchAnswer, makeRequest, useAnswer } from '../../data/operations.ts';
import { ExplainedError, errorText } from '../../data/refusals.ts';
import { useInstallation } from '../../shell/context.ts';
import { Fills } from '../fill/fills.ts';
import { tellFailure, tellReady } from '../fill/notices.ts';
import { fillRequest } from '../fill/request.ts';
import { Dictation } from './dictation.ts';
import { openMicrophone } from './microphone.ts';

interface Engines {
  dictation: Dictation;
  fills: Fills;
}

const engines = new Map<string, Engines>();

/** The dictation of the signed-in person at the window's doctor. Nobody else ever sees it. */
function useEngines(): Engines {
  const { doctor, user } = useInstallation();
  const key = `dictation ${doctor} ${user?.userId ?? ''}`;
  // Created at the first use of a key. A change of doctor or user gets another pair, and going
  // back finds the earlier one with its state.
  if (!engines.has(key)) engines.set(key, newEngines(key, doctor ?? undefined));
  return engines.get(key)!;
}

export const useDictation = (): Dictation => useEngines().dictation;
export const useFills = (): Fills => useEngines().fills;

/** Whether something was said for this patient, and a model can fill it in. */
export function useCanFill(patientId: number): boolean {
  const dictation = useDictation();
  const hasConversation = useSlice(dictation, () => !!dictation.conversationOf(patientId));
  const { data } = useAnswer('ai-dictation/state', {}, { enabled: hasConversation });
  // Only a key for the provider chosen in the settings counts. Until the state has arrived, the
  // answer is false.
  return hasConversation && !!data?.keys[data.settings.aiProvider];
}

/** Only the message: a refusal holds what was said. */
const logFailure = (failure: Error) => console.error('[dictation]', failure.message);

/**
 * The doctor is captured here, so a request made later still goes to the doctor of the key, even
 * if the window has moved on.
 */
function newEngines(key: string, doctor: string | undefined): Engines {
  const dictation = new Dictation(key, {
    openMicrophone,
    openSession: (log) => makeRequest('ai-dictation/sm-session', { log }, doctor),
    logSession: (session) => makeRequest('ai-dictation/sm-log', session, doctor),
    tellLostWords: () =>
      void notifyWarning(
        i18next.t(
          'aiDictation.problem.lostWords',
          'Les derniers mots dictés manquent : le service vocal n’a pas répondu.',
        ),
      ),
    explain: errorText,
  });
  const fills = new Fills({
    async ask(fillId, target, text, signal) {
      const stop = () => void makeRequest('ai-dictation/fill-stop', { fillId }, doctor).catch(logFailure);
      const id = dictation.conversationOf(target.patientId)?.id;
      if (id) await dictation.whenUnderstood(id);
      // Looked up again, since the conversation may have changed or gone during the wait.
      const conversation = dictation.conversationOf(target.patientId);
      const { settings } = await fetchAnswer('ai-dictation/state', {}, doctor);
      if (!conversation)
        throw new ExplainedError(i18next.t('aiDictation.cue.nothingSaid', 'Rien n’a encore été dicté.'));
      const request = await fillRequest(fillId, target, text, conversation, settings, doctor);
      // A stop during the steps above ends the fill here, before the request is sent. The listener
      // comes after this check because a signal that is already aborted would never call it. So
      // fill-stop goes out only for a fill that was sent.
      signal.throwIfAborted();
      signal.addEventListener('abort', stop);
      return makeRequest('ai-dictation/fill', request, doctor);
    },
    reportApplied: (fillId, applied) =>
      void makeRequest('ai-dictation/fill-applied', { fillId, applied }, doctor).catch(logFailure),
    tellReady: (target) => tellReady(target, doctor),
    tellFailure: (target, error, retry) => tellFailure(target, error, retry, doctor),
  });
  return { dictation, fills };
}
