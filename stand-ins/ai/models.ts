/*
 * Builds a request handler that plays one provider of language models. The provider's form reads
 * the request into a `Question`, the minds are asked for an answer, and the same form writes it
 * back. Faults found on the way become refusals in the provider's own shape.
 */
import type { AiProvider } from '#shared/ai/providers.ts';
import { asObject, parseJson } from '#shared/json.ts';
import { type Handler, json, type StandInResponse } from '../harness.ts';
import { anthropicForm } from './forms/anthropic.ts';
import { type Form, Wrong } from './forms/form.ts';
import { googleForm } from './forms/google.ts';
import { mistralForm } from './forms/mistral.ts';
import { openaiForm } from './forms/openai.ts';
import { type Mind, plainMind } from './mind.ts';

interface Options {
  key: string;
  /** The models that exist, the newest last. */
  models?: string[];
  /**
   * They are asked in order, and the first to return something answers. `plainMind` comes after
   * them.
   */
  minds?: Mind[];
}

/**
 * Functions, not finished forms, so that each handler gets a memory of its own.
 */
const forms: Record<AiProvider, () => Form> = {
  openai: openaiForm,
  anthropic: anthropicForm,
  google: googleForm,
  mistral: mistralForm,
};

/**
 * A provider of language models. It checks the key, the tools' schemas and the forced tool, that every call got an
 * output, and that earlier answers come back unchanged. What its model says is up to the minds.
 */
export function aiProvider(provider: AiProvider, options: Options): Handler {
  // Made once for the handler, not for each request, because its memory must last from one turn to
  // the next.
  const form = forms[provider]();
  const { key, models = sampleModels[provider], minds = [] } = options;
  return ({ method, url, headers, body }) => {
    try {
      const given = form.keyOf(headers);
      // The key is checked before the path, so a wrong key is refused even on an unknown path.
      if (given !== key) return refusal(form.refuseKey(given ?? ''));
      if (method === 'GET' && url.pathname === '/models') return json(form.list(models, url.searchParams));
      const question = form.read(url.pathname, asObject(parseJson(String(body))));
      if (!question) return undefined;
      // The model is known only after `read`, so a faulty request is refused for its fault first,
      // even if its model doesn't exist.
      if (!models.includes(question.model)) return refusal(form.refuseModel(question.model));
      const said = [...minds, plainMind].reduce<ReturnType<Mind>>(
        (found, mind) => found ?? mind(question),
        undefined,
      );
      return json(form.write(said ?? {}, question));
    } catch (error) {
      // Other errors are thrown on, so that a bug here doesn't pass for a refused request.
      if (!(error instanceof Wrong)) throw error;
      return refusal({ status: 400, body: form.error(error.message, error.param) });
    }
  };
}

/**
 * The order matters: the forms that date their models give later entries a later date.
 */
export const sampleModels: Record<AiProvider, string[]> = {
  openai: ['gpt-4o', 'gpt-4.1', 'gpt-5-mini', 'gpt-5.4', 'gpt-6-sol', 'gpt-6-astra'],
  anthropic: ['claude-haiku-4-5', 'claude-sonnet-5', 'claude-opus-5-5', 'claude-sonnet-5-5'],
  google: ['gemini-2.5-pro', 'gemini-3.8-flash', 'gemini-flash-latest'],
  mistral: ['mistral-small-latest', 'mistral-medium-latest', 'mistral-large-latest'],
};

/**
 * The status comes after the spread so that it replaces any that `json` sets.
 */
const refusal = ({ status, body }: { status: number; body: unknown }): StandInResponse => ({
  ...json(body),
  status,
});
