/*
 * Edits the ICD-10 codes of a visit as a list of lines above a search input, while the value stays
 * one plain text. The text is parsed into lines and codes; adding, removing or keeping typed words
 * builds a new text for `onChange`, so no copy of the lines is held in state. The code list is
 * requested at the first focus. If it can't be had, a plain text area takes over.
 */
import { CloseButton, Combobox, Text, useCombobox } from '@mantine/core';
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type Icd10Line,
  parseIcd10Text,
  rebuildIcd10Text,
  searchIcd10Codes,
  typedIcd10Codes,
} from '#shared/records/icd10.ts';
import { useIcd10Codes } from './icd10-codes.ts';
import classes from './icd10-combobox.module.css';
import { ConsultationTextField } from './text-field.tsx';

interface Props {
  id: string;
  /** One line per code: the code, a space and its label. Other lines are kept as they are. */
  value: string;
  onChange(text: string): void;
  onBlur(): void;
}

/** The ICD-10 codes of a visit, found by code or by words. Words that were typed stay as a line without a code. */
export function Icd10Combobox({ id, value, onChange, onBlur }: Props) {
  const { t } = useTranslation();
  const [query, setQuery] = useState('');
  const [isWanted, setWanted] = useState(false);
  const { options, isUnavailable, isSample } = useIcd10Codes(isWanted);
  const input = useRef<HTMLInputElement>(null);
  const list = useCombobox({ opened: query.trim() !== '' });
  const lines = useMemo(() => parseIcd10Text(value), [value]);
  // A line that repeats a code is free too, so it is left out here and the code counts once.
  const codes = useMemo(() => lines.flatMap(({ code, isFree }) => (code && !isFree ? code : [])), [lines]);
  const suggestions = useMemo(() => searchIcd10Codes(options ?? [], query, codes), [options, query, codes]);
  const typed = typedIcd10Codes(query);
  const toAdd = typed.filter((code) => !codes.includes(code));
  // Decides whether the first suggestion is preselected: for a search by words, or for a single
  // typed code that is itself the first suggestion. With two typed codes nothing is preselected,
  // so Enter reaches `keepTyped` and adds both.
  const isFirstMeant = typed.length === 0 || (typed.length === 1 && typed[0] === suggestions[0]?.code);

  useEffect(() => {
    if (isFirstMeant && suggestions.length > 0) list.selectFirstOption();
    else list.resetSelectedOption();
  }, [suggestions]);

  // Gives undefined for a code outside the list, and for any code until the list has loaded.
  const labelOf = (code: string) => options?.find((option) => option.code === code)?.label;
  const setCodes = (next: string[]) => onChange(rebuildIcd10Text(value, next, labelOf));
  // With nothing to add, as when the typed code is already in the visit, this only clears the
  // query.
  function add(added: string[]) {
    if (added.length > 0) setCodes([...codes, ...added]);
    setQuery('');
  }
  // Typed codes are added as codes, and a blank query is just cleared. Other words become a last
  // line of their own, unless a line with the same trimmed text exists.
  function keepTyped() {
    const words = query.trim();
    if (typed.length > 0 || !words) add(toAdd);
    else {
      if (!lines.some(({ line }) => line.trim() === words)) onChange(value ? `${value}\n${words}` : words);
      setQuery('');
    }
  }
  function remove({ code, index, isFree }: Icd10Line) {
    // A free line goes by its position, because its text or code may also stand on another line.
    // The split has to count lines as `index` does.
    if (isFree)
      onChange(
        value
          .split(/\r?\n/)
          .filter((_, at) => at !== index)
          .join('\n'),
      );
    else setCodes(codes.filter((other) => other !== code));
    // The clicked button disappears with its line, so the focus returns to the input.
    input.current?.focus();
  }
  function onKeyDown(event: KeyboardEvent) {
    const { key, ctrlKey, metaKey, repeat, nativeEvent } = event;
    // During an input method's composition, Enter and Backspace belong to the composition.
    if (nativeEvent.isComposing) return;
    // Held to erase a word, the key stops there.
    if (key === 'Backspace' && !repeat && !query && codes.length > 0) setCodes(codes.slice(0, -1));
    const isMeant = typed.length > 0 || suggestions.length === 0;
    // With an option selected, Enter is left to Mantine, which submits it through
    // `onOptionSubmit`. Until the list has loaded, Enter keeps nothing.
    if (key === 'Enter' && options && query.trim() && isMeant && list.getSelectedOptionIndex() < 0) {
      event.preventDefault();
      keepTyped();
    }
    if (key === 'Escape') setQuery('');
    // Ctrl+S saves the visit without leaving the field, and Ctrl+1 goes to another patient.
    const leaves = key.toLowerCase() === 's' || nativeEvent.code.startsWith('Digit');
    // The words are kept before the shortcut acts, so they are part of what it saves or leaves
    // behind. Digits are matched by physical key, since on a French layout the 1 key gives "&".
    if (leaves && (ctrlKey || metaKey)) keepTyped();
  }

  // The text area waits until the query is empty, so a list that fails to load doesn't swallow
  // words in progress.
  if (isUnavailable && !query) {
    return (
      <>
        <Text size="xs" c="dimmed">
          {t('consultationIcd10.unavailable', 'Liste CIM-10 indisponible : modifiez le texte directement.')}
        </Text>
        <ConsultationTextField id={id} text={value} onChange={onChange} onBlur={onBlur} />
      </>
    );
  }
  return (
    <Combobox
      store={list}
      position="bottom-start"
      preventPositionChangeWhenVisible={false}
      shadow="md"
      onOptionSubmit={(picked) => add([picked])}
    >
      <ul className={classes.lines}>
        {[...lines.filter(({ isFree }) => !isFree), ...lines.filter(({ isFree }) => isFree)].map((line) => (
          <Line key={line.index} {...line} onRemove={() => remove(line)} />
        ))}
      </ul>
      <Combobox.Target>
        <input
          ref={input}
          id={id}
          className={classes.query}
          placeholder={t('consultationIcd10.placeholder', 'Code ou nom')}
          value={query}
          onFocus={() => setWanted(true)}
          onChange={({ currentTarget }) => setQuery(currentTarget.value)}
          onKeyDown={onKeyDown}
          onBlur={() => {
            // While only the window has lost the focus, it may be half a word.
            if (document.activeElement !== input.current) keepTyped();
            // Comes after `keepTyped`, so the caller's blur handler runs once the typed words have
            // been handed over.
            onBlur();
          }}
        />
      </Combobox.Target>
      <Combobox.Dropdown>
        {toAdd.length > 0 && !isFirstMeant && (
          <Combobox.Header className={classes.addTyped} onClick={() => add(toAdd)}>
            {t('consultationIcd10.addTyped', 'Entrée : ajouter {{codes}}', { codes: toAdd.join(', ') })}
          </Combobox.Header>
        )}
        <Combobox.Options mah="16rem" style={{ overflowY: 'auto' }}>
          {suggestions.map(({ code, label }) => (
            <Combobox.Option key={code} value={code}>
              <b>{code}</b> {label}
            </Combobox.Option>
          ))}
          {suggestions.length === 0 && toAdd.length === 0 && (
            <Combobox.Empty>
              {options
                ? t('consultationIcd10.nothingFound', 'Aucun code CIM-10 trouvé')
                : t('consultationIcd10.loading', 'Chargement de la liste CIM-10…')}
            </Combobox.Empty>
          )}
        </Combobox.Options>
        {isSample && (
          <Combobox.Footer fz="xs" c="dimmed">
            {t('consultationIcd10.sample', 'Liste d’exemple. Tout autre code peut être saisi.')}
          </Combobox.Footer>
        )}
      </Combobox.Dropdown>
    </Combobox>
  );
}

/**
 * The code is already shown in bold, so the first word of its line is cut: "I10 Hypertension"
 * shows "Hypertension" beside I10. A free line is shown whole, with a hint that tells a repeated
 * code from plain words.
 */
function Line({ code, line, isFree, onRemove }: Icd10Line & { onRemove(): void }) {
  const { t } = useTranslation();
  const hint = code
    ? t('consultationIcd10.repeatedCodeLineHint', 'Autre ligne du code {{code}}, conservée telle quelle', {
        code,
      })
    : t('consultationIcd10.freeLinesHint', 'Texte sans code CIM-10, conservé tel quel');
  const removeLabel = t('consultationIcd10.removeLine', 'Retirer cette ligne');
  return (
    <li data-free={isFree || undefined} title={isFree ? hint : line}>
      {!isFree && <b>{code}</b>}
      <span>{isFree ? line : line.trim().replace(/^\S+\s*/, '')}</span>
      <CloseButton size="xs" title={removeLabel} aria-label={removeLabel} onClick={onRemove} />
    </li>
  );
}
