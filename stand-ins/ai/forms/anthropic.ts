/*
 * Answers in the manner of Anthropic's messages API. `read` refuses a faulty request or turns it
 * into a neutral `Question`, and `write` turns what a mind said into a response. Both share a
 * memory of answers and a map from thought signatures to tools, which `write` fills and `read`
 * consults, so a conversation must stay with the form object that began it.
 */
import { asArray, asObject, canonicalJson } from '#shared/json.ts';
import { checkOutputs, checkTool, type Form, Memory, must, newId, tokensOf } from './form.ts';

export function anthropicForm(): Form {
  const memory = new Memory();
  /** The tools that were offered when a thought was thought, by its signature. */
  const toolsOfThoughts = new Map<unknown, string>();
  return {
    // Without the version header no key is found, so the request is refused like one with a wrong
    // key.
    keyOf: (headers) =>
      headers['anthropic-version'] ? headers.authorization?.replace('Bearer ', '') : undefined,
    read(path, { model, max_tokens, system, messages, tools, tool_choice }) {
      if (path !== '/messages') return null;
      // A missing value becomes NaN, which isn't above 0, so it is refused as well.
      must(Number(max_tokens) > 0, 'max_tokens: Field required');
      const said = asArray(messages).map(asObject);
      const offered = asArray(tools)
        .map(asObject)
        .map(({ name, description, input_schema }) => ({
          name: String(name),
          description: String(description),
          schema: checkTool(name, input_schema),
        }));
      said.forEach(({ role, content }, index) => {
        must(asArray(content).length, `messages.${index}: content must be non-empty`);
        if (role !== 'assistant') return;
        // The whole content is compared as one item, just as `write` remembered it. A block that
        // was dropped, added or moved is refused like an edited one.
        memory.check(content);
        // An unknown signature finds undefined and fails too. The tools are compared with their
        // names, descriptions, schemas and order.
        for (const { signature } of blocksOf(content, 'thinking'))
          must(
            toolsOfThoughts.get(signature) === canonicalJson(offered),
            `messages.${index}: thinking blocks must come back with the tools that they were made with`,
          );
        // The next message must answer all its calls.
        const calls = blocksOf(content, 'tool_use').map(({ id }) => String(id));
        // Results count in the very next message alone, so calls in the last message, or answered
        // one message later, are refused.
        checkOutputs(
          calls,
          blocksOf(said[index + 1]?.content, 'tool_result').map(({ tool_use_id }) => String(tool_use_id)),
        );
      });
      const { type, name: force } = asObject(tool_choice);
      must(!tool_choice || type === 'tool', 'tool_choice: Input should be a valid choice');
      // A request to a current model must leave `tool_choice` out, so its question has no `force`.
      must(
        !tool_choice || !isCurrent(String(model)),
        'tool_choice: forced tool use is not supported by this model',
      );
      // A message becomes one entry for each of its blocks. Blocks without text are put as JSON: a
      // tool result `ok` reads `"ok"` with its quotes, and a thinking block, having no text,
      // content or input, reads `""`.
      return {
        model: String(model),
        system: String(system),
        tools: offered,
        ...(force ? { force: String(force) } : {}),
        messages: said.flatMap(({ role, content }) =>
          asArray(content)
            .map(asObject)
            .map((block) => ({
              role: block.type === 'tool_result' ? 'tool' : role === 'user' ? 'user' : 'model',
              text: String(block.text ?? JSON.stringify(block.content ?? block.input ?? '')),
            })),
        ),
      };
    },
    write({ text, calls = [], isCut, failure }, question) {
      if (failure) return { type: 'error', error: { type: 'overloaded_error', message: failure } };
      const signature = newId('thought');
      toolsOfThoughts.set(signature, canonicalJson(question.tools));
      // The ids and the signature are part of what is remembered, so they must come back along
      // with the text and the arguments.
      const content = memory.remember([
        ...(isCurrent(question.model) ? [{ type: 'thinking', thinking: '', signature }] : []),
        ...(text ? [{ type: 'text', text }] : []),
        ...calls.map(({ name, args }) => ({ type: 'tool_use', id: newId('toolu'), name, input: args })),
      ]);
      return {
        id: newId('msg'),
        type: 'message',
        role: 'assistant',
        model: question.model,
        content,
        stop_reason: isCut ? 'max_tokens' : calls.length ? 'tool_use' : 'end_turn',
        usage: {
          input_tokens: tokensOf(question),
          cache_creation_input_tokens: 0,
          cache_read_input_tokens: 0,
          output_tokens: tokensOf(content),
        },
      };
    },
    /** One model a page. */
    list(models, query) {
      // Without `after_id` the search gives -1, so the page starts at 0. With four models and the
      // second as `after_id`, index is 2: the third is sent, dated 3 January, and `has_more` is
      // true as 3 < 4. After the last model the page is empty and `last_id` null.
      const index = models.indexOf(query.get('after_id') ?? '') + 1;
      const data = models.slice(index, index + 1).map((id) => ({
        id,
        type: 'model',
        created_at: new Date(Date.UTC(2026, 0, index + 1)).toISOString(),
      }));
      return { data, has_more: index + 1 < models.length, last_id: models[index] ?? null };
    },
    refuseKey: () => ({ status: 401, body: errorOf('authentication_error', 'invalid x-api-key') }),
    refuseModel: (model) => ({ status: 404, body: errorOf('not_found_error', `model: ${model}`) }),
    error: (message) => errorOf('invalid_request_error', message),
  };
}

/** These models think by themselves. */
const isCurrent = (model: string): boolean => /^claude-(opus|sonnet)-5-5/.test(model);

const errorOf = (type: string, message: string) => ({ type: 'error', error: { type, message } });

const blocksOf = (content: unknown, type: string) =>
  asArray(content)
    .map(asObject)
    .filter((block) => block.type === type);
