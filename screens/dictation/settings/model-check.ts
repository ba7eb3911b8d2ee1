/*
 * Turns the outcome of a trial into one state and one text. A fixed model needs only "works" or
 * its problem. When the choice is `latest`, the text also names the model in use, so an `err` line
 * can still tell of a fallback that goes on working.
 */
import type { TFunction } from 'i18next';
import type { AnswerOf } from '../../data/operations.ts';
import type { Check } from './check-line.tsx';
import { aiProblemText } from './problems.ts';

/** The line under the choice of a model once it was tried. */
export function dictationModelCheckText(
  t: TFunction,
  { check, model: { latest, alias, model, newest } }: AnswerOf<'ai-dictation/ai-check'>,
): Check {
  const problem = check.ok ? '' : aiProblemText(check.problem, check.message);
  if (!latest)
    return check.ok
      ? { state: 'ok', text: t('tasks.board.aiApiCheckOk', 'Ce modèle fonctionne') }
      : { state: 'err', text: problem };
  if (check.ok && model)
    return {
      state: 'ok',
      text: alias
        ? t(
            'aiDictation.settings.modelOkAlias',
            'Fonctionne. Le service y met lui-même son modèle le plus récent ({{model}}).',
            { model },
          )
        : t('aiDictation.settings.modelOkNow', 'Fonctionne. C’est en ce moment {{model}}.', { model }),
    };
  // The text depends on which names are present. With `newest` "b", `model` "a" and problem "P" it
  // reads "b ne convient pas (P). a est utilisé à sa place."; with only `model` the list could not
  // be read, and with neither the bare problem is left.
  const text =
    newest && model
      ? t(
          'aiDictation.settings.newestFailed',
          '{{newest}} ne convient pas ({{problem}}). {{model}} est utilisé à sa place.',
          { newest, problem, model },
        )
      : newest
        ? t(
            'aiDictation.settings.newestFailedNone',
            '{{newest}} ne convient pas ({{problem}}), et aucun autre modèle non plus.',
            { newest, problem },
          )
        : model
          ? t(
              'aiDictation.settings.listFailed',
              'Les modèles n’ont pas pu être lus ({{problem}}). {{model}} reste utilisé.',
              { problem, model },
            )
          : problem;
  return { state: 'err', text };
}
