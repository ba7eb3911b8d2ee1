import type { TFunction } from 'i18next';
import type { AiProblem } from '#shared/ai/providers.ts';
import { Refusal } from '../../data/bridge.ts';
import { errorText } from '../../data/refusals.ts';
import { text } from '../../data/text.ts';

/** Why a model can't be used, in the practice's words. */
const problems: Record<AiProblem | 'nokey' | 'nomodel', ReturnType<typeof text>> = {
  key: text('tasks.board.aiApiProblem_key', 'La clé est refusée'),
  model: text('tasks.board.aiApiProblem_model', 'Ce modèle n’existe pas, ou la clé n’y donne pas accès'),
  limit: text('tasks.board.aiApiProblem_limit', 'La limite du compte est atteinte'),
  tools: text('tasks.board.aiApiProblem_tools', 'Ce modèle ne sait pas utiliser d’outils'),
  provider: text('tasks.board.aiApiProblem_provider', 'Le service a signalé une erreur'),
  network: text('tasks.board.aiApiProblem_network', 'Le service n’a pas répondu'),
  answer: text('tasks.board.aiApiProblem_answer', 'La réponse est incomplète'),
  nokey: text('tasks.board.aiApiProblem_nokey', 'La clé manque'),
  nomodel: text('tasks.board.aiApiProblem_nomodel', 'Aucun modèle ne convient'),
};

/** The problem, and what the provider said about it. */
export function aiProblemText(t: TFunction, problem: string, detail?: string | null): string {
  const { key, french } = problems[problem as keyof typeof problems] ?? problems.provider;
  return [t(key, french), detail].filter(Boolean).join(' — ');
}

/** Why a call to a model failed. */
export const aiFailureText = (t: TFunction, error: unknown): string =>
  error instanceof Refusal && error.code === 'ai_failed'
    ? aiProblemText(t, String(error.detail.problem), error.detail.detail as string | null)
    : errorText(error);
