import type { FastifyInstance, FastifyRequest } from 'fastify';
import { UPLOAD_TYPE, uploadInputOf } from '#desktop/file-answer.ts';
import { MOST_VALUES } from '../core/calls/fields.ts';

/** Documents and imports come whole. */
export const BODY_LIMIT = 30 * 1024 * 1024;
const MOST_FIELDS = 1000;
const LONGEST_LIST = 100_000;

/** Parses a JSON or form body into fields. An empty body or a JSON array gives no fields. */
export function readBodies(app: FastifyInstance): void {
  const readJson = app.getDefaultJsonParser('error', 'error');
  app.removeAllContentTypeParsers();
  app.addContentTypeParser<string>('application/json', { parseAs: 'string' }, (request, text, done) => {
    if (text === '') done(null, {});
    else if (hasTooManyValues(text)) done(badRequest(413));
    // Checked by its first character: spreading a huge array or string into fields would block the server.
    else if (/^\s*\{/.test(text))
      void readJson(request, text, (error, body) => {
        // Each is copied several times. What a field holds isn't, such as a choice for each of thousands of patients.
        if (Object.keys(body ?? {}).length > MOST_FIELDS) done(badRequest(413));
        else done(error, body);
      });
    else if (/^\s*\[/.test(text) && text.length <= LONGEST_LIST)
      void readJson(request, text, (error) => done(error, {}));
    else done(badRequest(400));
  });
  // The bytes stay unread: the operation streams them once the caller's right has been checked.
  app.addContentTypeParser(UPLOAD_TYPE, async (request: FastifyRequest) => {
    if (!request.routeOptions.config.operation?.upload) throw badRequest(415);
    try {
      return await uploadInputOf(request.raw);
    } catch {
      throw badRequest(400);
    }
  });
  app.addContentTypeParser<string>(
    'application/x-www-form-urlencoded',
    { parseAs: 'string' },
    (_, text, done) => {
      if (text.split('&', MOST_FIELDS + 1).length > MOST_FIELDS) done(badRequest(413));
      else done(null, fieldsOfForm(text));
    },
  );
}

const [QUOTE, BACKSLASH, COMMA, BRACKET, BRACE] = [...'"\\,[{'].map((sign) => sign.charCodeAt(0));

/** Parsing takes its time by the number of values, not of bytes. Counting them first is much quicker. */
function hasTooManyValues(json: string): boolean {
  if (json.length <= MOST_VALUES) return false;
  let values = 0;
  let isInText = false;
  for (let at = 0; at < json.length && values <= MOST_VALUES; at++) {
    const sign = json.charCodeAt(at);
    if (sign === QUOTE) isInText = !isInText;
    else if (sign === BACKSLASH) at++;
    else if (!isInText && (sign === COMMA || sign === BRACKET || sign === BRACE)) values++;
  }
  return values > MOST_VALUES;
}

const badRequest = (statusCode: number) => Object.assign(new Error('unreadable body'), { statusCode });

interface Fields {
  [name: string]: string | Fields | (string | Fields)[];
}

/** "a[b]=1&c[]=2&c[]=3" is {a: {b: "1"}, c: ["2", "3"]}. The records have no prototype that a name could reach. */
function fieldsOfForm(text: string): Fields {
  const fields: Fields = Object.create(null);
  for (const [name, value] of new URLSearchParams(text)) {
    const path = name.split('[', 6).map((step) => step.replace(/]$/, ''));
    let place = fields;
    for (const [depth, step] of path.entries()) {
      const key = Array.isArray(place) ? String(indexIn(place, step)) : step;
      const next = path[depth + 1];
      if (next === undefined) place[key] = value;
      else if (typeof place[key] !== 'object') place[key] = /^\d{0,3}$/.test(next) ? [] : Object.create(null);
      place = place[key] as Fields;
    }
  }
  return fields;
}

/** Arrays have no gaps: any index that doesn't exist appends an item. */
const indexIn = (list: unknown[], step: string): number =>
  /^\d+$/.test(step) ? Math.min(Number(step), list.length) : list.length;
