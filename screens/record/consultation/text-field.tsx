/*
 * A controlled text area that offers templates on Ctrl+Space. The selection, or else the word
 * before the caret, filters them by the start of their name. A single match is inserted at once;
 * several open a menu that the text area's own key handler steers. The insertion goes through the
 * browser's editing command, so it reaches `onChange` just as typing does.
 */
import { Combobox, useCombobox } from '@mantine/core';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { fold } from '#shared/text.ts';
import { notifyError } from '../../data/notifications.ts';
import { useKeptCaret } from '../../ui/forms/kept-caret.ts';
import classes from './text-field.module.css';

interface Template {
  id: number;
  name: string;
  text: string;
}

interface Props {
  id: string;
  text: string;
  onChange(text: string): void;
  onBlur(): void;
  /** Loads the templates that Ctrl+Space offers. */
  onRequestTemplates?(): Promise<readonly Template[]>;
}

/** The templates on offer, and the range of the text that the chosen one replaces. */
interface Menu {
  templates: readonly Template[];
  /**
   * Offsets into the text as it was when the menu was asked for; `end` is exclusive.
   */
  start: number;
  end: number;
}

/** The plain text area of a block. It grows with its text; the block scrolls. */
export function ConsultationTextField({ id, text, onChange, onBlur, onRequestTemplates }: Props) {
  const area = useRef<HTMLTextAreaElement>(null);
  // Null while closed. An open menu holds at least two templates, and `selected` is an index into
  // them.
  const [menu, setMenu] = useState<(Menu & { selected: number }) | null>(null);
  useKeptCaret(area, text);

  function insert(template: Template, { start, end }: Menu) {
    setMenu(null);
    area.current?.focus();
    // The editing command replaces the selection, so the range has to be selected, in a focused
    // field, first.
    area.current?.setSelectionRange(start, end);
    // Unlike a change of the value, this can be undone with Ctrl+Z.
    document.execCommand('insertText', false, template.text);
  }

  async function offerTemplates(field: HTMLTextAreaElement, load: () => Promise<readonly Template[]>) {
    const { value, selectionStart, selectionEnd: end } = field;
    // For "Toux gri" with the caret at the end, the search gives 5, so "gri" is both the filter
    // and what gets replaced. After a space the word is empty, and every template is offered.
    const start = selectionStart < end ? selectionStart : value.slice(0, end).search(/\S*$/);
    const typed = fold(value.slice(start, end));
    const templates = (await load()).filter(({ name }) => fold(name).startsWith(typed));
    // Loading takes time. If the text changed or the focus moved on, the offsets no longer fit and
    // the offer is dropped.
    if (field.value !== value || document.activeElement !== field) return;
    const found = { templates, start, end, selected: 0 };
    if (templates.length === 1) insert(templates[0]!, found);
    else setMenu(templates.length > 1 ? found : null);
  }

  function onKeyDown(event: KeyboardEvent<HTMLTextAreaElement>) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (event.ctrlKey && event.code === 'Space' && onRequestTemplates) {
      offerTemplates(event.currentTarget, onRequestTemplates).catch(notifyError);
    } else if (menu && step) {
      // Adding the length keeps the index from going negative: with 3 templates, ArrowUp on 0
      // gives (0 - 1 + 3) % 3 = 2.
      setMenu({ ...menu, selected: (menu.selected + step + menu.templates.length) % menu.templates.length });
    } else if (menu && event.key === 'Enter') insert(menu.templates[menu.selected]!, menu);
    else if (menu && event.key === 'Escape') setMenu(null);
    else return;
    // Reached only by keys that were handled here, so Enter adds no line break, the arrows don't
    // move the caret, and outer handlers don't see them.
    event.preventDefault();
    event.stopPropagation();
  }

  return (
    <div className={classes.field}>
      <textarea
        ref={area}
        id={id}
        value={text}
        data-spellcheck-field
        onKeyDown={onKeyDown}
        onChange={({ currentTarget }) => {
          // Any edit makes the stored offsets stale, so the menu closes.
          setMenu(null);
          onChange(currentTarget.value);
        }}
        onBlur={() => {
          setMenu(null);
          onBlur();
        }}
      />
      {menu && (
        <TemplateMenu
          {...menu}
          before={text.slice(0, menu.start)}
          onPick={(picked) => insert(picked, menu)}
        />
      )}
    </div>
  );
}

/** Hangs under the caret, which it finds by laying out an invisible copy of the text before it. */
function TemplateMenu(props: Menu & { before: string; selected: number; onPick(template: Template): void }) {
  const { templates, before, selected, onPick } = props;
  const list = useCombobox({ opened: true });
  // The focus stays in the text area, so the browser doesn't scroll the list by itself when the
  // selection moves.
  useEffect(() => {
    document
      .querySelector('[data-template-menu] [data-combobox-selected]')
      ?.scrollIntoView({ block: 'nearest' });
  }, [selected]);
  return (
    <Combobox store={list} position="bottom-start" offset={4} width="18rem" shadow="md">
      <div className={classes.mirror} aria-hidden>
        {before}
        <Combobox.DropdownTarget>
          <span>.</span>
        </Combobox.DropdownTarget>
      </div>
      <Combobox.Dropdown data-template-menu>
        <Combobox.Options mah="16rem" style={{ overflowY: 'auto' }}>
          {templates.map((template, index) => (
            <Combobox.Option
              key={template.id}
              value={String(template.id)}
              selected={index === selected}
              onClick={() => onPick(template)}
            >
              {template.name}
            </Combobox.Option>
          ))}
        </Combobox.Options>
      </Combobox.Dropdown>
    </Combobox>
  );
}
