import { Combobox, Group, Loader, TextInput, type TextInputProps, useCombobox } from '@mantine/core';
import { IconPlus, IconSearch } from '@tabler/icons-react';
import type { UseQueryResult } from '@tanstack/react-query';
import { type ReactNode, use, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { errorText } from '../../data/refusals.ts';
import { useFirstFound } from '../lists/first-found.ts';
import { useHoldBack } from '../pages/hold-back.ts';
import { UnmatchedTexts } from '../unmatched-texts.ts';

interface Search<Item> {
  /** A hook that searches for the typed text: `(q) => useAnswer('search-patients', { q })`. */
  useFound(typed: string): Pick<UseQueryResult<readonly Item[]>, 'data' | 'error'> & {
    /** Shown above what was found, such as whose patients are missing. */
    notice?: ReactNode;
    /** The previous result goes before the next one arrives. */
    isLate?: boolean;
  };
  keyOf(item: Item): string | number;
  /** How an item reads in the field. */
  nameOf(item: Item): string;
  /** How it shows in the list, where its name isn't enough. */
  show?(item: Item): ReactNode;
  /** The heading under which an item is listed. Items of one group must follow each other. */
  groupOf?(item: Item): string | undefined;
  /** Offers, below what was found, to make an item of what was typed. */
  onCreate?(typed: string): void;
}

interface Props<Item> extends Search<Item>, Omit<TextInputProps, 'value' | 'onChange'> {
  value: Item | null;
  /** A shorter text shows no list and starts no search. */
  searchesFrom?: number;
  /** Searches for this text as soon as the field is there. */
  initialSearch?: string;
  /** The search proposes something for an empty text: an empty field lists it as soon as it has the focus. */
  proposes?: boolean;
  /** A text from which nothing was chosen stays, and holds its form back. Escape drops it. Otherwise leaving does. */
  keepsText?: boolean;
  /**
   * For codes: leaving the field takes the first match if it was typed in full. The only match of a list that may lack
   * codes could be another one. Any other text stays, as with `keepsText`.
   */
  isNamed?(item: Item, typed: string): boolean;
  /** The form is held back until a promise that it returns has settled. */
  onChange(item: NoInfer<Item> | null): unknown;
  /**
   * Tells whether the choice is open, because another text stands in the field or a choice takes a moment. Buttons
   * beside the field must not act for the choice from before.
   */
  onOpen?(isOpen: boolean): void;
  /** For a field that is narrower than its results. */
  listWidth?: string;
}

/** The list with its frame, in pixels. */
const TALLEST = 300;

/**
 * For a `Combobox` whose list closes when its field is left. A click elsewhere would close it sooner, and what was typed
 * or highlighted would be gone by then. The property is missing in the type of `Combobox`, which passes it on.
 */
export const closesOnLeaving = { closeOnClickOutside: false };

/** A combobox over a search: the arrow keys move, Enter chooses, and Escape changes nothing. */
export function SearchSelect<Item>({
  value,
  onChange,
  useFound,
  keyOf,
  nameOf,
  show,
  groupOf,
  onCreate,
  listWidth = 'target',
  searchesFrom = 0,
  initialSearch,
  proposes = false,
  isNamed,
  keepsText = isNamed !== undefined,
  onOpen,
  ...input
}: Props<Item>) {
  const { t } = useTranslation();
  const [typed, setTyped] = useState<string | null>(initialSearch ?? null);
  const { 'data-field': path = '' } = input as { 'data-field'?: string };
  const kept = use(UnmatchedTexts);
  const [unmatched, setUnmatched] = useState(kept?.texts[path] ?? null);
  const untaken = unmatched ?? (keepsText && typed?.trim() ? typed : null);
  useEffect(() => {
    if ((kept?.texts[path] ?? null) !== untaken) kept?.keep(path, untaken);
  }, [untaken]);
  const [isMissing, setMissing] = useState(false);
  const [position, setPosition] = useState<'top' | 'bottom'>('bottom');
  const list = useCombobox({
    // Decide the side once, on opening: a growing list would otherwise flip.
    onDropdownOpen: () => {
      const { top = 0, bottom = 0 } = field.current?.getBoundingClientRect() ?? {};
      setPosition(window.innerHeight - bottom < TALLEST && top > TALLEST ? 'top' : 'bottom');
    },
    onDropdownClose: (source) => {
      list.resetSelectedOption();
      setTyped(null);
      // Escape
      if (source === 'keyboard') setUnmatched(null);
    },
  });
  const first = useFirstFound(list);
  const found = useRef<readonly Item[]>([]);
  const field = useRef<HTMLInputElement>(null);
  const [isTaking, setTaking] = useState(false);
  useHoldBack(field, untaken !== null || isTaking, onOpen);
  // What is typed after a choice begins a new search.
  const name = value === null ? '' : nameOf(value);
  useEffect(() => {
    if (name && document.activeElement === field.current) field.current?.select();
    // What was typed has become an item.
    if (name && onCreate) setUnmatched(null);
    // A namesake may follow.
  }, [name, value && keyOf(value)]);
  useEffect(() => {
    if (!initialSearch) return;
    first.ask(initialSearch);
    list.openDropdown();
  }, []);
  useEffect(() => {
    if (proposes && list.dropdownOpened && !typed) list.selectFirstOption();
  }, [proposes, list.dropdownOpened, !typed]);
  const isShort = (typed ?? '').trim().length < (proposes && !typed ? 0 : searchesFrom);
  const take = (item: Item | null) => {
    setUnmatched(null);
    list.closeDropdown();
    const answer = onChange(item);
    if (!(answer instanceof Promise)) return;
    setTaking(true);
    void answer.finally(() => setTaking(false));
  };
  const leave = () => {
    if (typed === '') return take(null);
    if (!keepsText || !typed?.trim()) return list.closeDropdown();
    setUnmatched(typed);
    if (!isNamed) return list.closeDropdown();
    first.choose(
      () => {
        setMissing(found.current.length === 0);
        list.closeDropdown();
      },
      () => {
        const index = list.getSelectedOptionIndex();
        const item = found.current[index];
        // Only the arrow keys lead further down.
        return item !== undefined && (index > 0 || isNamed(item, typed));
      },
    );
  };

  return (
    <Combobox store={list} position={position} width={listWidth} {...closesOnLeaving}>
      <Combobox.Target>
        <TextInput
          leftSection={<IconSearch size={16} />}
          autoComplete="off"
          {...input}
          ref={field}
          value={typed ?? unmatched ?? name}
          error={
            unmatched === null
              ? input.error
              : isMissing
                ? t('ui.unmatched', 'Introuvable : choisissez dans la liste')
                : t('ui.notTaken', 'Choisissez dans la liste')
          }
          onChange={({ currentTarget: { value } }) => {
            setUnmatched(null);
            setMissing(false);
            setTyped(value);
            first.ask(value);
            list.openDropdown();
          }}
          onFocus={(event) => {
            event.currentTarget.select();
            if (unmatched !== null) {
              // Back in the field, one goes on with the search.
              setTyped(unmatched);
              first.ask(unmatched);
              list.openDropdown();
            }
            if (proposes && value === null) list.openDropdown();
          }}
          onClick={() => list.openDropdown()}
          onBlur={leave}
          onKeyDownCapture={first.onKeyDownCapture}
        />
      </Combobox.Target>
      <Combobox.Dropdown hidden={isShort}>
        <Combobox.Options mah="18rem" style={{ overflowY: 'auto' }}>
          {!isShort && (
            <Found<Item>
              {...{ useFound, keyOf, nameOf, show, groupOf, take }}
              typed={typed ?? ''}
              onCreate={
                onCreate &&
                ((name) => {
                  setUnmatched(null);
                  list.closeDropdown();
                  onCreate(name);
                })
              }
              onAnswer={(items) => {
                found.current = items ?? [];
                if (typed) first.settle(items !== undefined, found.current.length + (onCreate ? 1 : 0));
              }}
            />
          )}
        </Combobox.Options>
      </Combobox.Dropdown>
    </Combobox>
  );
}

interface FoundProps<Item> extends Search<Item> {
  typed: string;
  take(item: Item): void;
  onAnswer(items: readonly Item[] | undefined): void;
}

function Found<Item>(props: FoundProps<Item>) {
  const { useFound, keyOf, nameOf, show = nameOf, groupOf, onCreate, typed, take, onAnswer } = props;
  const { t } = useTranslation();
  const { data, error, notice, isLate } = useFound(typed);
  // The previous result stays until the next one arrives.
  const last = useRef(data);
  if (data || isLate) last.current = data;
  const items = last.current;

  // Select the first item again only for a new query or result, not on each render.
  useEffect(() => {
    onAnswer(data);
  }, [data, typed]);

  if (error) return <Combobox.Empty role="alert">{errorText(error)}</Combobox.Empty>;
  if (!items) {
    return (
      <Combobox.Empty role="status" aria-label={t('ui.loading', 'Chargement')}>
        <Loader size="xs" />
      </Combobox.Empty>
    );
  }
  return (
    <>
      {notice}
      {items.length === 0 && <Combobox.Empty>{t('ui.noneFound', 'Aucun résultat')}</Combobox.Empty>}
      {[...new Set(items.map((item) => groupOf?.(item)))].map((group) => (
        <Combobox.Group key={group ?? ''} label={group}>
          {items
            .filter((item) => groupOf?.(item) === group)
            .map((item) => (
              <Combobox.Option key={keyOf(item)} value={String(keyOf(item))} onClick={() => take(item)}>
                {show(item)}
              </Combobox.Option>
            ))}
        </Combobox.Group>
      ))}
      {onCreate && typed && (
        <Combobox.Option value="create" onClick={() => onCreate(typed)}>
          <Group gap="sm" c="var(--accent-text)">
            <IconPlus size={16} />
            {t('ui.create', 'Créer « {{typed}} »', { typed })}
          </Group>
        </Combobox.Option>
      )}
    </>
  );
}
