/*
 * Answers in the manner of Google's Gemini API, where the model is named in the path instead of
 * the body. `read` checks the turns and makes a `Question` of them; `write` wraps a mind's answer
 * as a candidate. `write` remembers the parts it sends, and `read` accepts a model turn only if
 * its parts match such an answer, so one form object must serve the whole conversation.
 */
import { asArray, asObject } from '#shared/json.ts';
import { checkTool, type Form, Memory, must, newId, tokensOf } from './form.ts';

export function googleForm(): Form {
  const memory = new Memory();
  return {
    keyOf: (headers) => headers['x-goog-api-key'] as string | undefined,
    read(path, { systemInstruction, contents, tools, toolConfig }) {
      // `/models/gemini-2.5-pro:generateContent` gives `gemini-2.5-pro`. Another path has no
      // match, leaves `model` undefined and is answered with null.
      const [, model] = path.match(/^\/models\/([^/]+):generateContent$/) ?? [];
      if (!model) return null;
      const said = asArray(contents).map(asObject);
      said.forEach(({ role, parts }, index) => {
        must(role === 'user' || role === 'model', 'Please use a valid role: user, model.');
        if (role !== 'model') return;
        memory.check(parts);
        // The written calls carry no ids, so calls and responses are matched by number: two calls
        // need exactly two responses in the next turn. A turn without calls must be followed by
        // none.
        const calls = asArray(parts).filter((part) => asObject(part).functionCall).length;
        const answered = asArray(said[index + 1]?.parts).filter(
          (part) => asObject(part).functionResponse,
        ).length;
        must(
          calls === answered,
          'Please ensure that the number of function response parts is equal to the number of function call parts',
        );
      });
      const { mode, allowedFunctionNames } = asObject(asObject(toolConfig).functionCallingConfig);
      // The mode is required: a request without a tool config is refused too.
      must(mode === 'AUTO' || mode === 'ANY', 'Invalid function calling mode');
      // Only the first allowed name is used. In AUTO mode, or in ANY mode without names, nothing
      // is forced.
      const force = mode === 'ANY' && asArray(allowedFunctionNames)[0];
      // A function without parameters gets an empty object schema directly, because `checkTool`
      // with `known` refuses an object that has no properties. Declarations from several tools are
      // joined into one list.
      return {
        model: decodeURIComponent(model),
        system: textOf(asObject(systemInstruction).parts),
        tools: asArray(tools)
          .flatMap((tool) => asArray(asObject(tool).functionDeclarations))
          .map(asObject)
          .map(({ name, description, parameters }) => ({
            name: String(name),
            description: String(description),
            schema: parameters ? checkTool(name, parameters, known) : { type: 'object', properties: {} },
          })),
        ...(force ? { force: String(force) } : {}),
        messages: said.flatMap(({ role, parts }) =>
          asArray(parts)
            .map(asObject)
            .map((part) => ({
              role: part.functionResponse ? 'tool' : role === 'user' ? 'user' : 'model',
              text: String(part.text ?? JSON.stringify(part.functionResponse ?? part.functionCall ?? '')),
            })),
        ),
      };
    },
    write({ text, calls = [], isCut, failure }, question) {
      if (failure) return { error: { code: 503, message: failure, status: 'UNAVAILABLE' } };
      // The signatures are remembered with the calls, so a client that drops them when it sends
      // the turn back is refused.
      const parts = memory.remember([
        ...(text ? [{ text }] : []),
        ...calls.map(({ name, args }) => ({
          functionCall: { name, args },
          thoughtSignature: newId('sealed'),
        })),
      ]);
      return {
        candidates: [{ content: { role: 'model', parts }, finishReason: isCut ? 'MAX_TOKENS' : 'STOP' }],
        usageMetadata: { promptTokenCount: tokensOf(question), candidatesTokenCount: tokensOf(parts) },
        modelVersion: question.model,
      };
    },
    // The embedding model is listed but isn't among `models`, so a client must choose by the
    // supported methods. Names carry the prefix `models/` here, while `read` takes the bare id
    // that follows it in the path.
    list: (models) => ({
      models: [
        { name: 'models/embedding-001', supportedGenerationMethods: ['embedContent'] },
        ...models.map((id) => ({ name: `models/${id}`, supportedGenerationMethods: ['generateContent'] })),
      ],
    }),
    // A wrong key gets 400 here, where the other forms answer 401.
    refuseKey: () => ({ status: 400, body: errorOf(400, 'API key not valid. Please pass a valid API key.') }),
    refuseModel: (model) => ({
      status: 404,
      body: errorOf(404, `models/${model} is not found for API version v1beta`),
    }),
    error: (message) => errorOf(400, message),
  };
}

/** The words of a schema that it accepts. */
const known =
  'type format title description nullable enum maxItems minItems properties required minimum maximum items anyOf'.split(
    ' ',
  );

const errorOf = (code: number, message: string) => ({ error: { code, message } });

const textOf = (parts: unknown): string =>
  asArray(parts)
    .map((part) => asObject(part).text ?? '')
    .join('\n');
