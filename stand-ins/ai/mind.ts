/** What a model is asked in one turn, whatever its provider's form. */
export interface Question {
  model: string;
  system: string;
  messages: { role: 'user' | 'model' | 'tool'; text: string }[];
  tools: { name: string; description: string; schema: Record<string, unknown> }[];
  /** The tool that it must call. */
  force?: string;
}

export interface Said {
  text?: string;
  calls?: { name: string; args: Record<string, unknown> }[];
  /** The answer reached its length limit. */
  isCut?: true;
  /** An error in the form of a success, as some providers report it. */
  failure?: string;
}

/** Stands for the model's thinking. Returning nothing leaves the question to the next mind. */
export type Mind = (question: Question) => Said | undefined;

/** Calls the forced tool, or the only one, with an example for each of its arguments. */
export const plainMind: Mind = ({ tools, force }) => {
  const tool = tools.find(({ name }) => name === force) ?? tools[0];
  return tool
    ? { calls: [{ name: tool.name, args: exampleOf(tool.schema) as Question['tools'][0]['schema'] }] }
    : { text: 'OK' };
};

function exampleOf(schema: Record<string, unknown>): unknown {
  if (Array.isArray(schema.enum)) return schema.enum[0];
  const type = String(schema.type).toLowerCase();
  if (type === 'object') {
    const required = (schema.required ?? []) as string[];
    const members = (schema.properties ?? {}) as Record<string, Record<string, unknown>>;
    return Object.fromEntries(required.map((name) => [name, exampleOf(members[name] ?? {})]));
  }
  return { array: [], boolean: true, number: 1, integer: 1 }[type] ?? 'ready';
}
