/*
 * Turns a tool call and its output into one bounded journal entry. `toolStepOf` parses the
 * answer's text and hands the object to `readOf`, which sums up what was read, and to `pagesOf`,
 * which finds page numbers for the images, while `shorten` and `cut` limit the arguments and the
 * text. Nothing is kept between calls.
 */
import { asArray, asObject, isObject, parseJson } from '#shared/json.ts';
import type { AiToolStep } from '#shared/tasks/ai-run.ts';
import type { AiToolCall, AiToolOutput } from '../../ai/ai.ts';

const LONGEST_TEXT = 500;
const LONGEST_RESULT = 4000;
const MOST_ENTRIES = 20;

/** A tool's call as the journal keeps it: long texts are cut, and what was read is summed up. */
export function toolStepOf(
  { name, args, rawArgs, badArgs }: AiToolCall,
  { text, isError, images }: AiToolOutput,
  { at, ms }: { at: string; ms: number },
): AiToolStep {
  // The text of an error isn't parsed. With an empty answer `readOf` gives null, while `result`
  // still holds the message.
  const answer = isError ? {} : asObject(parseJson(text));
  return {
    ...{ kind: 'tool', at, ms, name: name.slice(0, 64), ok: !isError },
    args: shorten(badArgs ? { arguments: rawArgs } : args) as Record<string, unknown>,
    result: cut(text, LONGEST_RESULT),
    read: readOf(name, answer, text.length),
    images: pagesOf(args, answer, images.length),
  };
}

const cut = (text: string, longest: number) => (text.length > longest ? `${text.slice(0, longest)}…` : text);

function shorten(value: unknown, depth = 0): unknown {
  if (typeof value === 'string') return cut(value, LONGEST_TEXT);
  // The arguments are depth 0, so in {a: {b: {c: {d: 1}}}} the value of c, at depth 3, becomes the
  // text {"d":1}.
  if (depth > 2 && typeof value === 'object') return cut(JSON.stringify(value), LONGEST_TEXT);
  if (Array.isArray(value)) {
    // Of 25 entries 20 stay, followed by "… 5". An object's surplus entries go without such a
    // note.
    const left = value.length - MOST_ENTRIES;
    return [
      ...value.slice(0, MOST_ENTRIES).map((each) => shorten(each, depth + 1)),
      ...(left > 0 ? [`… ${left}`] : []),
    ];
  }
  if (!isObject(value)) return value;
  return Object.fromEntries(
    Object.entries(value)
      .slice(0, MOST_ENTRIES)
      .map(([key, each]) => [key.slice(0, 64), shorten(each, depth + 1)]),
  );
}

const recordTools = ['get_patient_record', 'get_current_patient_data'];
const sections = ['consultations', 'lab_results', 'prescribed_medicines', 'texts', 'documents'];

function readOf(name: string, answer: Record<string, unknown>, chars: number): AiToolStep['read'] {
  const pagesIn = (document: Record<string, unknown>) =>
    typeof document.page_count === 'number' ? document.page_count : asArray(document.pages).length || null;
  if (recordTools.includes(name) && answer.period) {
    const since = String(asObject(answer.period).since ?? '');
    const items = sections.reduce((sum, section) => sum + asArray(answer[section]).length, 0);
    return { what: 'record', since, items, chars };
  }
  if (name === 'get_file_content' && answer.url)
    return { what: 'file', name: String(answer.title ?? answer.name ?? ''), pages: pagesIn(answer), chars };
  if ((name === 'get_task' || name === 'claim_task') && answer.document)
    return { what: 'task', pages: pagesIn(asObject(answer.document)), chars };
  return null;
}

function pagesOf(args: Record<string, unknown>, answer: Record<string, unknown>, count: number) {
  const named = String(answer.page_pictures ?? asObject(answer.document).page_pictures ?? '');
  // "3-5, 8" gives 3, 4, 5 and 8, as a number without a range ends at itself.
  const ranges = [...named.matchAll(/(\d+)(?:-(\d+))?/g)].flatMap(([, first, last = first]) =>
    Array.from({ length: Number(last) - Number(first) + 1 }, (_, index) => Number(first) + index),
  );
  const pages = ranges.length ? ranges : asArray(args.page_images).filter((page) => typeof page === 'number');
  // One entry for each image: three images with the pages 4 and 5 give 4, 5 and null.
  return Array.from({ length: count }, (_, index) => pages[index] ?? null);
}
