import { printedDay } from '#shared/dates.ts';
import { Refusal } from './bridge.ts';

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/**
 * Marks and focuses the field that holds what the back end refused, and returns its label. Null if none on screen does.
 * The mark goes with the next change.
 */
export function markRefusedField(error: unknown, mark: string): string | null {
  if (!(error instanceof Refusal) || error.code !== 'invalid_input') return null;
  const path = String(error.detail.field ?? '').split('.');
  const scope = [...document.querySelectorAll('[role=dialog]')].at(-1) ?? document.querySelector('main');
  const fields = [...(scope?.querySelectorAll<Field>('input, textarea, select') ?? [])];
  const value = written(path.reduce((inner, key) => Object(inner)[key], error.input));
  const field =
    fields.find(({ name, dataset }) => [name, dataset.field].some((each) => each && path.includes(each))) ??
    (value && fields.find((each) => written(each.value) === value));
  if (!field) return null;

  const wrapper = field.closest<HTMLElement>('.mantine-InputWrapper-root');
  if (wrapper) {
    wrapper.dataset.missing = mark;
    field.ariaInvalid = 'true';
    const clear = () => {
      delete wrapper.dataset.missing;
      field.ariaInvalid = 'false';
    };
    wrapper.addEventListener('input', clear, { once: true });
  }
  field.focus();
  const label = wrapper?.querySelector('.mantine-InputWrapper-label')?.firstChild?.textContent;
  return label || field.ariaLabel || field.labels?.[0]?.textContent || null;
}

/** A day is sent as "2026-12-31" and an amount as 12.5, but they are typed as "31/12/2026" and "12,5". */
function written(value: unknown): string {
  if (typeof value !== 'string' && typeof value !== 'number') return '';
  const text = String(value).trim();
  return (printedDay(text) || text).replace(',', '.');
}
