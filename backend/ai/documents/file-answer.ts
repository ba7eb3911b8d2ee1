/*
 * Turns a DocumentContent into the answer of `get_file_content`: a JSON text with pictures beside
 * it. A document with a problem becomes an error sentence; otherwise fileAnswer picks one of three
 * forms, for pages with text, for one continuous text, or for pictures alone. Long texts are cut
 * into numbered parts that are computed afresh on each call, so the same content must be passed
 * for the parts to fit together.
 */
import { rangesOf } from '#shared/files/page-ranges.ts';
import type { ToolAnswer } from '../tools.ts';
import type { DocumentContent } from './document.ts';

/** Pictures are fitted into a square of so many pixels. */
export const PICTURE_SIDE = 1600;
/**
 * Counted as string length, over the text alone; the JSON around it comes on top.
 */
const PART_LENGTH = 40_000;

/** What `get_file_content` tells a model of a document. A long text comes in parts. */
export function fileAnswer(url: string, content: DocumentContent, part = 1): ToolAnswer {
  const { kind, name, title, date, problem, pageCount, pictures, storedText } = content;
  if (problem) return { text: problem, isError: true };
  const head = { url, kind, name, ...(title && { title }), ...(date && { date }) };
  const hasText = content.pages.some(({ text }) => text);
  // Text in the pages comes before recognized text. An empty `text` still goes to textPart,
  // because the test is for null.
  const fields = hasText
    ? pagesPart(content, part)
    : content.text !== null || storedText
      ? textPart(content, part)
      : picturesOf(content);
  // Pictures go with the first part alone, so that asking for the next parts doesn't send them
  // again.
  const isFirst = part === 1;
  return {
    text: JSON.stringify({ ...head, ...(pageCount && { page_count: pageCount }), ...fields }),
    images: isFirst ? pictures.map(({ mimeType, data }) => ({ type: 'image', mimeType, data })) : [],
  };
}

function textPart({ text, textFrom, storedText }: DocumentContent, part: number) {
  const whole = text ?? storedText ?? '';
  // An empty text still makes one part. With 85,000 characters there are three, and part 3 holds
  // characters 80,000 to 85,000.
  const parts = Math.max(1, Math.ceil(whole.length / PART_LENGTH));
  return {
    text_from: text === null ? 'the text Vuzo recognized in this scan earlier' : textFrom,
    ...partFields(part, parts, `part ${part + 1}`),
    text: whole.slice((part - 1) * PART_LENGTH, part * PART_LENGTH),
  };
}

function pagesPart({ pages, pageCount, pictures }: DocumentContent, part: number) {
  // Pages are never split. Pages of 30,000, 15,000 and 50,000 characters make three parts: the
  // second would bring the first part to 45,000, and the third is over the limit but stands alone.
  // The length check on the current part prevents an empty first part.
  const parts: (typeof pages)[] = [[]];
  let size = 0;
  for (const page of pages) {
    size += page.text?.length ?? 0;
    if (size > PART_LENGTH && parts.at(-1)!.length) {
      parts.push([]);
      size = page.text?.length ?? 0;
    }
    parts.at(-1)!.push(page);
  }
  // With 250 pages in the file and 200 read, the last part says that 50 are not given.
  const later = (pageCount ?? 0) - pages.length;
  const shown = pictures.map(({ page }) => page);
  const unseen = pages.flatMap(({ page, text }) => (text || shown.includes(page) ? [] : page));
  // `part` counts from 1 and the array from 0, so parts[part] is the part after this one.
  return {
    text_from: 'the text of the PDF',
    ...partFields(part, parts.length, `the next pages (from page ${parts[part]?.[0]?.page})`),
    pages: parts[part - 1] ?? [],
    ...(part === parts.length &&
      later > 0 && { pages_not_given: `the text of the last ${later} pages is not given` }),
    ...(part === 1 &&
      shown.length && {
        page_pictures: `pages ${rangesOf(shown)} have no text: their pictures are attached below`,
      }),
    ...(part === 1 && unseen.length && { pages_without_text: rangesOf(unseen) }),
  };
}

function picturesOf({ kind, pageCount, pictures, withoutPicture }: DocumentContent) {
  if (kind === 'picture')
    return { picture: `attached below, made smaller for reading (${PICTURE_SIDE} pixels at most)` };
  const shown = pictures.map(({ page }) => page);
  // The last page that was tried, with or without success. For a scan of 12 pages with pictures of
  // 1 to 10, the rest is "pages 11–12". The 0 keeps the result finite when both lists are empty.
  const last = Math.max(0, ...shown, ...withoutPicture);
  return {
    text_from: 'none: the pages are pictures',
    page_pictures: `pictures of pages ${rangesOf(shown)} are attached below`,
    ...(withoutPicture.length && { no_picture_for_pages: rangesOf(withoutPicture) }),
    ...(pageCount && pageCount > last && { pages_not_given: `pages ${last + 1}–${pageCount}` }),
  };
}

/**
 * With a single part this is false, and spreading false adds no fields. The last part has no
 * `next`, which tells the model to stop.
 */
const partFields = (part: number, parts: number, next: string) =>
  parts > 1 && {
    part: `${part} of ${parts}`,
    ...(part < parts && { next: `Call get_file_content again with part ${part + 1} for ${next}.` }),
  };
