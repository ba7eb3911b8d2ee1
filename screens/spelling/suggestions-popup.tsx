/*
 * Opens a list of corrections at a misspelt word and carries out the one chosen. A click or F7
 * finds the word and waits for the judge's verdict; then the popup opens, and the suggestions fill
 * in when they arrive. Text and popup can change during each wait, so a counter discards outdated
 * answers, and the word is compared with the text before it is replaced. Keys are caught on the
 * window, before the page's own handlers get them.
 */
import { Divider, Loader, Paper, Text } from '@mantine/core';
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Word } from '#shared/spelling/words.ts';
import type { SpellcheckField } from './fields.ts';
import type { Judge } from './judge.ts';
import type { Marks } from './marks.ts';
import { scrollIntoView } from './scroll-into-view.ts';
import { useSpellcheckAction } from './settings.ts';
import classes from './spelling.module.css';

const NEXT_MISSPELLING = 'F7';
/** No item is selected. */
const NONE = -1;

interface Props {
  judge: Judge;
  marks: Marks;
  suggest(word: string): Promise<readonly string[]>;
}

/**
 * The offsets are those of the moment the popup opened, so isThere has to confirm them before the
 * text is changed.
 */
interface Open extends Word {
  field: SpellcheckField;
  /** Null while they load. */
  variants: readonly string[] | null;
  /**
   * Counts the variants from 0; the index after the last is the entry that adds the word to the
   * dictionary. With 3 variants that is 3.
   */
  selected: number;
}

/**
 * The corrections for a misspelt word, under the word. A click on it opens them, and so does F7, which goes on to the
 * next misspelt word. The focus stays in the field.
 */
export function SuggestionsPopup({ judge, marks, suggest }: Props) {
  const [open, setOpen] = useState<Open | null>(null);
  const addWord = useSpellcheckAction('add-spellcheck-word');
  /** Raised by whatever makes a late answer useless. */
  const generation = useRef(0);
  const isReplacing = useRef(false);
  const popup = useRef<HTMLDivElement>(null);

  function close() {
    generation.current++;
    setOpen(null);
  }

  function show(field: SpellcheckField, word: Word, selected: number) {
    const shown = ++generation.current;
    setOpen({ field, ...word, variants: null, selected });
    void suggest(word.word)
      .catch(() => [])
      .then((variants) => {
        if (shown !== generation.current) return;
        // Without variants, index 0 would be the dictionary entry, and Enter after F7 would add
        // the misspelling. So nothing stays selected.
        setOpen((open) => open && { ...open, variants, selected: variants.length ? open.selected : NONE });
      });
  }

  async function showNext(field: SpellcheckField) {
    const asked = ++generation.current;
    const words = field.words();
    const caret = field.caret() ?? 0;
    // The extra 1 covers a word just finished: after “helo ” the caret is at 5 and the word ends
    // at 4, so F7 still starts with it. If the popup is already open in this field, the search
    // goes on behind its word instead.
    const current = words.find(({ start, end }) => start <= caret && caret <= end + 1);
    const from = open?.field === field ? open.end : (current?.start ?? caret);
    await judge.judge(words.map(({ word }) => word).filter((word) => !judge.isKnown(word)));
    if (asked !== generation.current) return;
    // The text may have changed meanwhile, for instance at another workstation.
    const misspelt = field.words().filter(({ word }) => judge.isMisspelt(word));
    // Behind the last misspelt word it starts again at the first.
    const next = misspelt.find(({ start }) => start >= from) ?? misspelt[0];
    if (!next) return close();
    field.placeCaret(next.end);
    scrollIntoView(field, next);
    show(field, next, 0);
  }

  async function showClicked({ target, button, clientX, clientY }: MouseEvent) {
    const field = button === 0 ? marks.fieldOf(target as Element) : undefined;
    const caret = field?.caret() ?? null;
    if (!field || caret === null) return;
    const clicked = field.words().find(({ start, end }) => start <= caret && caret <= end);
    if (!clicked || (open?.field === field && open.start === clicked.start)) return;
    const { left, right, top, bottom } = rectOf(field, clicked);
    // A click in the empty space behind a line also puts the caret at the last word, but it isn't
    // on that word.
    if (clientX < left || clientX > right || clientY < top || clientY > bottom) return;
    const asked = ++generation.current;
    await judge.judge([clicked.word]);
    if (asked === generation.current && judge.isMisspelt(clicked.word) && isThere(field, clicked))
      show(field, clicked, NONE);
  }

  function choose({ field, variants, ...word }: Open, item: number) {
    close();
    const variant = variants?.[item];
    // An index without a variant is the dictionary entry, also while the variants are still null.
    if (variant === undefined) addWord.mutate({ word: word.word });
    else if (isThere(field, word)) {
      // The input event fires before replace returns; the flag tells it from typing.
      isReplacing.current = true;
      field.replace(word.start, word.end, variant);
      isReplacing.current = false;
    }
  }

  /** Returns whether the popup took the key, so that the page doesn't get it. */
  function takeKey(event: KeyboardEvent): boolean {
    const { key } = event;
    const isPlain = !(event.altKey || event.ctrlKey || event.metaKey || event.shiftKey);
    if (key === NEXT_MISSPELLING && isPlain) {
      const field = open?.field ?? marks.fieldOf(document.activeElement);
      if (field) void showNext(field);
      return Boolean(field);
    }
    // A modifier pressed alone leaves the popup open, as it may be the start of a combination.
    if (!open || ['Shift', 'Control', 'Alt', 'Meta'].includes(key)) return false;
    const { variants, selected } = open;
    const select = (selected: number) => setOpen({ ...open, selected });
    if (key === 'Escape') close();
    else if (isPlain && key === 'ArrowDown') {
      // With 3 variants the steps are -1, 0, 1, 2, 3 and back to 0. While the variants load, the
      // key is taken but moves nothing.
      if (variants) select(selected < variants.length ? selected + 1 : 0);
    } else if (isPlain && key === 'ArrowUp' && selected !== NONE) {
      // From 0 this leads back to NONE, where a further ArrowUp closes the popup and goes to the
      // field.
      if (variants) select(selected - 1);
    } else if (isPlain && key === 'Enter' && selected !== NONE) {
      if (variants) choose(open, selected);
    } else {
      close();
      return false;
    }
    return true;
  }

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.isComposing || !takeKey(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  });
  const onClick = useEffectEvent((event: MouseEvent) => void showClicked(event));
  const closeUnless = useEffectEvent((isOwn: boolean) => {
    if (!isOwn) close();
  });
  const onScroll = useEffectEvent(() => {
    // Drawn anew, it moves with its word.
    if (open) setOpen({ ...open });
  });
  // The listeners are added once; the effect events they call still see the state of the latest
  // render.
  useEffect(() => {
    const stopped = new AbortController();
    const listen = <Type extends keyof WindowEventMap>(
      type: Type,
      react: (event: WindowEventMap[Type]) => void,
    ) => window.addEventListener(type, react, { capture: true, signal: stopped.signal });
    const isInside = ({ target }: Event) => popup.current?.contains(target as Node) ?? false;
    listen('keydown', (event) => onKeyDown(event));
    listen('click', (event) => onClick(event));
    listen('mousedown', (event) => closeUnless(isInside(event)));
    listen('input', () => closeUnless(isReplacing.current));
    // Pressing the mouse on the popup causes no focusout, because Suggestions prevents the default
    // of mousedown.
    listen('focusout', () => closeUnless(false));
    listen('resize', () => closeUnless(false));
    listen('scroll', (event) => isInside(event) || onScroll());
    return () => stopped.abort();
  }, []);

  return (
    open && (
      <Suggestions
        popup={popup}
        {...open}
        onSelect={(selected) => setOpen({ ...open, selected })}
        onChoose={(item) => choose(open, item)}
        onGone={close}
      />
    )
  );
}

interface SuggestionsProps extends Open {
  popup: React.RefObject<HTMLDivElement | null>;
  onSelect(item: number): void;
  onChoose(item: number): void;
  /** The word can't be seen any more. */
  onGone(): void;
}

/** Space between the popup and its word, and between it and the edges of the window. */
const GAP = 4;
const EDGE = 8;

function Suggestions({
  popup,
  field,
  variants,
  selected,
  onSelect,
  onChoose,
  onGone,
  ...word
}: SuggestionsProps) {
  const { t } = useTranslation();
  const { left, top, bottom, width } = rectOf(field, word);
  // Runs after each render and before painting, since the height changes when the variants arrive.
  // Say the word spans 680 to 700 in a window 800 high, and the popup is 120 high: below the word
  // it would reach 824, past the limit of 792, so it goes above, to 556.
  useLayoutEffect(() => {
    if (!width) return onGone();
    const { offsetWidth, offsetHeight, style } = popup.current!;
    const above = top - GAP - offsetHeight;
    const isLow = bottom + GAP + offsetHeight > innerHeight - EDGE;
    style.top = `${isLow && above > EDGE ? above : bottom + GAP}px`;
    style.left = `${Math.max(EDGE, Math.min(left - GAP, innerWidth - EDGE - offsetWidth))}px`;
  });
  const itemProps = (item: number) => ({
    role: 'option',
    'aria-selected': item === selected,
    // Each onSelect sets a new state, so movements within the selected item are filtered out.
    onMouseMove: () => item === selected || onSelect(item),
    onClick: () => onChoose(item),
  });
  return (
    <Paper
      ref={popup}
      className={classes.popup}
      shadow="md"
      role="listbox"
      aria-label={t('spellcheck.suggestions', 'Corrections')}
      // The focus stays in the field.
      onMouseDown={(event) => event.preventDefault()}
    >
      {!variants && <Loader size="xs" m="xs" />}
      {variants?.length === 0 && (
        <Text fs="italic" c="dimmed" px="sm" py="xs">
          {t('spellcheck.noSuggestions', 'Aucune proposition')}
        </Text>
      )}
      {variants?.map((variant, item) => (
        <Text key={variant} component="div" fw={600} {...itemProps(item)}>
          {variant}
        </Text>
      ))}
      <Divider mt="xs" />
      <div {...itemProps(variants?.length ?? 0)}>{t('spellcheck.add', 'Ajouter au dictionnaire')}</div>
    </Paper>
  );
}

/**
 * A word broken over two lines gives the rectangle of its first part. If nothing is drawn, the
 * empty rectangle has a width of 0, which makes Suggestions close the popup.
 */
const rectOf = (field: SpellcheckField, { start, end }: Word): DOMRect =>
  field.range(start, end).getClientRects()[0] ?? new DOMRect();

/**
 * Offsets alone prove nothing after an edit: one letter typed further up moves “helo” from 4 to 5,
 * and the text at 4 no longer matches.
 */
const isThere = (field: SpellcheckField, { word, start, end }: Word): boolean =>
  field.textAt(start, end) === word;
