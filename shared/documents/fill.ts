import { Html, markupOf, type Printable } from './html.ts';

/**
 * Replaces each "{name}" in one pass, so braces inside a value are never expanded. In markup, values are escaped as
 * by `html`. Names without a value stay.
 */
export function fill(template: Html, values: Readonly<Record<string, Printable>>): Html;
export function fill(template: string, values: Readonly<Record<string, PlainValue>>): string;
export function fill(template: Html | string, values: Readonly<Record<string, Printable>>): Html | string {
  const isMarkup = template instanceof Html;
  const filled = String(template).replace(/\{(\w+)\}/g, (placeholder, name: string) => {
    if (!Object.hasOwn(values, name)) return placeholder;
    return isMarkup ? markupOf(values[name]) : String(values[name] ?? '');
  });
  return isMarkup ? new Html(filled) : filled;
}

type PlainValue = string | number | null | undefined;
