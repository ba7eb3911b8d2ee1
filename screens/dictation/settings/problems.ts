import i18next from 'i18next';
import { problemWords } from '#shared/ai/problems.ts';
import type { Language } from '#shared/languages.ts';
import { Refusal } from '../../data/bridge.ts';
import { errorText } from '../../data/refusals.ts';

/** Why a model can't be used, and what the provider said about it. */
export function aiProblemText(problem: string, detail?: string | null): string {
  const words = problemWords[problem as keyof typeof problemWords] ?? problemWords.provider;
  const text = words[i18next.language as Language];
  return [text[0]!.toUpperCase() + text.slice(1), detail].filter(Boolean).join(' — ');
}

/** Why a call to a model failed. */
export const aiFailureText = (error: unknown): string =>
  error instanceof Refusal && error.code === 'ai_failed'
    ? aiProblemText(String(error.detail.problem), error.detail.detail as string | null)
    : errorText(error);
