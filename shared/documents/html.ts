/**
 * Markup that is safe to show. Only `html` and `raw` make it, so text typed by people can never become
 * markup by mistake: whatever else stands in a template is escaped.
 */
export class Html {
  constructor(private readonly markup: string) {}

  toString(): string {
    return this.markup;
  }
}

/** What a template accepts. Undefined, null and false print nothing; a list prints its items in a row. */
export type Printable = Html | string | number | null | undefined | false | readonly Printable[];

export function html(texts: TemplateStringsArray, ...values: Printable[]): Html {
  return new Html(texts.reduce((all, text, place) => all + markupOf(values[place - 1]) + text));
}

/** For markup that needs no escaping: a template file, or a text that `richText` has cleaned. */
export function raw(markup: string): Html {
  return new Html(markup);
}

/** A typed text with its line breaks. */
export function lines(text: string | null | undefined): Html {
  return new Html(escapeHtml(text?.trim() ?? '').replace(/\r\n?|\n/g, '<br>'));
}

export function markupOf(value: Printable): string {
  if (value instanceof Html) return value.toString();
  if (Array.isArray(value)) return value.map(markupOf).join('');
  if (value === null || value === undefined || value === false) return '';
  return escapeHtml(String(value));
}

export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`);
}
