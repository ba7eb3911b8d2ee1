/*
 * Shows the catalogue of analyses as categories with checkboxes, which can be narrowed by group or
 * by a search. The ticks are not stored here: useTicks reads them from the composer's text and
 * writes them back to it, so lines typed by hand show up as ticks too. Search, group and open
 * category are local state, from which the visible lists are worked out anew at each render. The
 * same lists feed a layout in two columns and a narrow one, where a category unfolds below its
 * button. Dictation ticks through the same hook and then has the first added analysis shown.
 */
import { Badge, Button, Checkbox, Group, Text, TextInput, UnstyledButton } from '@mantine/core';
import { useElementSize } from '@mantine/hooks';
import { IconSearch } from '@tabler/icons-react';
import { type CSSProperties, Fragment, type KeyboardEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fold } from '#shared/text.ts';
import { useSlice } from '../../data/observable.ts';
import { useAnswer } from '../../data/operations.ts';
import { useComposer } from '../../prescriptions/composer/store.ts';
import { fillControls } from '../../record/extension-points.ts';
import type { RecordFormProps } from '../../record/forms/record-form.ts';
import { Slots } from '../../shell/extensions.tsx';
import classes from './analyses-picker.module.css';
import { type Category, catalogue, type Entry, type GroupKey, groups } from './catalogue.ts';
import { analysesTarget, isTicked, tick, untick } from './ticks.ts';

/**
 * In pixels, and compared with the width of the picker itself, not of the window.
 */
const NARROW_BELOW = 620;

/** A catalogue of analyses. A tick writes the analysis into the composer's text, which alone says what is ticked. */
export function AnalysesPicker({ patientId, takesFocus }: RecordFormProps) {
  const { t } = useTranslation();
  const { ref, width } = useElementSize();
  // The width is 0 until the element has been measured, which counts as wide. After that, 619 is
  // narrow and 620 is not.
  const isNarrow = width > 0 && width < NARROW_BELOW;
  const ticks = useTicks(patientId);
  const [search, setSearch] = useState('');
  const [group, setGroup] = useState<GroupKey | 'all'>('all');
  // The key is kept, not the category, because the category objects are built again at each
  // render.
  const [chosenKey, choose] = useState<string | null>(null);
  // Only matters when narrow, where the open category can be folded; with two columns one always
  // stays open beside the list unless a search runs.
  const [isExpanded, setExpanded] = useState(true);

  // Folded in the same way as the search text of the entries, or the two would not match. An empty
  // query is part of any string and so keeps all entries.
  const query = fold(search.trim());
  const matches = catalogue.map((category) => ({
    ...category,
    entries: category.entries.filter((entry) => entry.search.includes(query)),
  }));
  const inGroup = (key: typeof group) =>
    matches.filter((category) => key === 'all' || category.group === key);
  const entriesIn = (key: typeof group) => inGroup(key).flatMap(({ entries }) => entries);
  const shown = inGroup(group).filter(({ entries }) => entries.length > 0);
  // If the group or the search has hidden the chosen category, the first one shown takes its
  // place. It is undefined only when nothing matches.
  const active = shown.find(({ key }) => key === chosenKey) ?? shown[0];
  // Compares by identity, which works because both sides come from the same matches of this
  // render. During a search no category counts as open, since the results take over.
  const isOpen = (category: Category) => category === active && !query && (isExpanded || !isNarrow);
  const titleOf = ({ title }: Category) => t(title.key, title.french);

  // When narrow, a click on the open category folds it; in any other case the category is opened.
  // From the search results it always opens, and clearing the search brings the whole category
  // back.
  function select(category: Category) {
    setExpanded(!(isNarrow && isOpen(category)));
    choose(category.key);
    setSearch('');
  }
  // Called with the lines that dictation has added. Group and search are reset first, because
  // either could hide the entry that is to be shown.
  function showFirst(textLines: readonly string[]) {
    const isAdded = ({ textLine }: Entry) => textLines.includes(textLine);
    // Looks in the full catalogue, not in the matches, which may be filtered. If none of the lines
    // is in it, the view stays as it was.
    const category = catalogue.find(({ entries }) => entries.some(isAdded));
    if (!category) return;
    setGroup('all');
    setExpanded(true);
    choose(category.key);
    setSearch('');
    const first = category.entries.find(isAdded)!;
    // The checkbox may not exist before the category has been rendered, hence the wait for the
    // next frame. The entry's id is also the id of its element.
    requestAnimationFrame(() => document.getElementById(first.id)?.scrollIntoView({ block: 'nearest' }));
  }
  // Enter ticks the first match and Escape ticks nothing; both then clear the search and keep the
  // key from the surroundings. With an empty search the key passes through, so that Escape can
  // still close what lies around the picker. Enter without a match leaves the text as it is.
  function onSearchKey(event: KeyboardEvent) {
    const [first] = entriesIn(group);
    if (!search) return;
    if (event.key === 'Enter' && first) ticks.set(first, true);
    else if (event.key !== 'Escape') return;
    event.stopPropagation();
    setSearch('');
  }

  const groupButtons = (
    <Group gap="xs" mb="sm">
      {(['all', ...Object.keys(groups)] as (typeof group)[]).map((key) => (
        <Button
          key={key}
          size="compact-sm"
          variant={key === group ? 'filled' : 'default'}
          aria-pressed={key === group}
          onClick={() => {
            setGroup(key);
            // Without this, a list folded before would stay folded in the new group.
            setExpanded(true);
          }}
        >
          {key === 'all'
            ? t('analysesPicker.all', 'Toutes')
            : t(groups[key].label.key, groups[key].label.french)}{' '}
          {entriesIn(key).length}
        </Button>
      ))}
    </Group>
  );
  const categoryButtons = shown.map((category) => (
    <Fragment key={category.key}>
      <AnalysesCategoryButton
        category={category}
        ticked={category.entries.filter(ticks.has).length}
        aria-current={isOpen(category)}
        aria-expanded={isNarrow ? isOpen(category) : undefined}
        onClick={() => select(category)}
      />
      {isNarrow && isOpen(category) && <Entries category={category} ticks={ticks} />}
    </Fragment>
  ));
  const results = (
    <>
      <Text fw={600} role="status">
        {t('analysesPicker.results', {
          count: entriesIn(group).length,
          defaultValue_one: '{{count}} résultat',
          defaultValue_other: '{{count}} résultats',
        })}
      </Text>
      {!active && (
        <Text c="dimmed">
          {t(
            'analysesPicker.noResults',
            'Aucune analyse de ce nom. Écrivez-la dans le texte de l’ordonnance.',
          )}
        </Text>
      )}
      {shown.map((category) => (
        <Fragment key={category.key}>
          <Group justify="space-between" wrap="nowrap">
            <Text c="dimmed">{`${titleOf(category)} · ${category.entries.length}`}</Text>
            <Button size="compact-sm" variant="subtle" onClick={() => select(category)}>
              {t('analysesPicker.open', 'Ouvrir')}
            </Button>
          </Group>
          <Entries category={category} ticks={ticks} />
        </Fragment>
      ))}
    </>
  );

  const searchLabel = t('analysesPicker.search', 'Chercher une analyse');
  return (
    <div ref={ref} className={classes.picker}>
      <Group gap="xs" wrap="nowrap">
        <TextInput
          type="search"
          flex={1}
          autoFocus={takesFocus}
          data-autofocus
          data-mantine-stop-propagation={search ? true : undefined}
          aria-label={searchLabel}
          placeholder={searchLabel}
          leftSection={<IconSearch size={16} />}
          value={search}
          onChange={(event) => setSearch(event.currentTarget.value)}
          onKeyDown={onSearchKey}
        />
        <Slots
          point={fillControls}
          props={{
            target: ticks.target(showFirst),
            title: t('aiDictation.fill.labsTitle', 'Cocher d’après la dictée'),
            isLabelled: true,
          }}
        />
      </Group>
      {isNarrow ? (
        <div className={classes.scroller}>
          {groupButtons}
          {query ? results : categoryButtons}
        </div>
      ) : (
        <div className={classes.columns}>
          <div className={classes.scroller}>
            {groupButtons}
            {categoryButtons}
          </div>
          <div className={classes.scroller}>
            {query || !active ? (
              results
            ) : (
              <>
                <Text fw={600} mb="xs">
                  {titleOf(active)}
                </Text>
                <Entries category={active} ticks={ticks} />
              </>
            )}
          </div>
        </div>
      )}
    </div>
  );
}

/**
 * Joins the checkboxes to the composer. The ticks themselves come from its text; the only state
 * kept here is which lines dictation has added, so that these can be marked.
 */
function useTicks(patientId: number) {
  const composer = useComposer(patientId);
  // The value is not used. The call is there to render again when the text changes, since the
  // ticks are read straight from the composer.
  useSlice(composer, ({ textLines }) => textLines);
  const [filled, setFilled] = useState<readonly string[]>([]);
  return {
    has: (entry: Entry) => isTicked(composer, entry),
    isFilled: ({ textLine }: Entry) => filled.includes(textLine),
    set(entry: Entry, isOn: boolean) {
      // Needed because tick appends without looking: a second tick of the same entry would write
      // its line twice.
      if (isOn === isTicked(composer, entry)) return;
      (isOn ? tick : untick)(composer, [entry.textLine]);
      composer.set({ tab: 'text' });
      // Once the user has changed an entry by hand, it no longer counts as filled by dictation.
      setFilled(filled.filter((line) => line !== entry.textLine));
    },
    /** The dictation ticks through it. `show` gets the lines that it has added. */
    target: (show: (textLines: string[]) => void) =>
      analysesTarget(composer, (added) => {
        setFilled([...filled, ...added]);
        show(added);
      }),
  };
}

const colorOf = ({ group }: Category) =>
  ({ '--group-color': `var(--mantine-color-${groups[group].color}-5)` }) as CSSProperties;

interface CategoryButtonProps {
  category: Category;
  /**
   * Counted among the entries passed in, as is the total beside it; during a search both cover the
   * matches alone.
   */
  ticked: number;
  'aria-current': boolean;
  'aria-expanded'?: boolean;
  onClick(): void;
}

function AnalysesCategoryButton({ category, ticked, ...button }: CategoryButtonProps) {
  const { t } = useTranslation();
  return (
    <UnstyledButton {...button} className={classes.category} style={colorOf(category)}>
      <Text span flex={1} truncate>
        {t(category.title.key, category.title.french)}
      </Text>
      {ticked > 0 && <Badge>{ticked}</Badge>}
      <Text span c="dimmed">
        {category.entries.length}
      </Text>
    </UnstyledButton>
  );
}

/** An entry's code is that of the analysis of the same name in the nomenclature in use. */
function Entries({ category, ticks }: { category: Category; ticks: ReturnType<typeof useTicks> }) {
  const { t } = useTranslation();
  const official = useAnswer('get-cns-codes-official-analyses', {}).data;
  // Names are compared folded, and the first match gives the code. While there is no answer the
  // label shows neither a code nor the words for a missing one.
  const codeOf = ({ textLine }: Entry) => official?.find(({ label }) => fold(label) === fold(textLine))?.code;
  return (
    <div className={classes.entries} style={colorOf(category)}>
      {category.entries.map((entry) => (
        <Checkbox
          key={entry.id}
          id={entry.id}
          wrapperProps={{ 'data-ai-filled': (ticks.has(entry) && ticks.isFilled(entry)) || undefined }}
          py={5}
          styles={{ labelWrapper: { flex: 1 } }}
          checked={ticks.has(entry)}
          onChange={(event) => ticks.set(entry, event.currentTarget.checked)}
          label={
            <>
              {entry.textLine}
              <Text span size="xs" c="dimmed" flex="none">
                {official && (codeOf(entry) ?? t('analysesPicker.noCode', 'sans code'))}
              </Text>
            </>
          }
        />
      ))}
    </div>
  );
}
