/** The services whose language models the practice can use, each with a key of its own. */
export const aiProviders = ['openai', 'anthropic', 'google', 'mistral'] as const;
export type AiProvider = (typeof aiProviders)[number];

export const PROVIDER_LABEL: Readonly<Record<AiProvider, string>> = {
  openai: 'OpenAI',
  anthropic: 'Anthropic',
  google: 'Google',
  mistral: 'Mistral',
};

/**
 * Why a model gave no usable answer: the key is refused, the model doesn't exist or can't use tools, a limit is
 * reached, the service failed, it wasn't reached, or its answer was incomplete.
 */
export const aiProblems = ['key', 'model', 'limit', 'tools', 'provider', 'network', 'answer'] as const;
export type AiProblem = (typeof aiProblems)[number];
