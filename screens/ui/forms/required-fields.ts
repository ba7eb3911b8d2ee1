import { type RefObject, useLayoutEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/**
 * Enforces the stars of a form, and the `minLength` of its fields. The returned check marks every field that is empty
 * or too short, focuses the first and returns false if there is one. A mark goes as soon as its field is filled. A
 * field's `data-required-message` replaces the usual text.
 */
export function useRequiredFields(form: RefObject<HTMLElement | null>): () => boolean {
  const { t } = useTranslation();
  const [wasRefused, setRefused] = useState(false);
  const message = t('ui.required', 'À remplir');
  // After every render too: choosing from a list fills a field without an input event.
  useLayoutEffect(() => {
    const element = form.current;
    if (!wasRefused || !element) return;
    const update = () => void markEmptyFields(element, message);
    update();
    element.addEventListener('input', update);
    return () => element.removeEventListener('input', update);
  });
  return () => {
    const [first] = form.current ? markEmptyFields(form.current, message) : [];
    setRefused(first !== undefined);
    first?.focus();
    return first === undefined;
  };
}

function markEmptyFields(form: HTMLElement, message: string): Field[] {
  const empty: Field[] = [];
  for (const wrapper of form.querySelectorAll<HTMLElement>('.mantine-InputWrapper-root')) {
    const field = wrapper.querySelector<Field>('input:not([type=hidden]), textarea, select');
    if (!field) continue;
    const isStarred = wrapper.querySelector(':scope > * > .mantine-InputWrapper-required');
    if (!field.disabled && ((isStarred && isEmpty(field, wrapper)) || isShort(field))) {
      wrapper.dataset.missing = field.dataset.requiredMessage ?? message;
      field.ariaInvalid = 'true';
      empty.push(field);
    } else if (wrapper.dataset.missing) {
      delete wrapper.dataset.missing;
      field.ariaInvalid = String(field.hasAttribute('data-error'));
    }
  }
  return empty;
}

function isEmpty(field: Field, wrapper: HTMLElement): boolean {
  if (field.type === 'radio' || field.type === 'checkbox') return !wrapper.querySelector(':checked');
  return !field.value.trim() && !wrapper.querySelector('.mantine-Pill-root');
}

function isShort(field: Field): boolean {
  const length = field.value.trim().length;
  return length > 0 && 'minLength' in field && length < field.minLength;
}
