/*
 * Shows a patient's history and narrows it in steps: the block's limit gives `admitted`, the
 * chosen category `ofCategory`, and the day and the search words `items`. The counts in the
 * selector come from `admitted`, so neither the day nor a search changes them. `HistoryColumn`
 * holds the category, the day and the query. The toolbar changes the query, and the list receives
 * the setters for the day and the dialog. Parts that couldn't be read are named above the list,
 * with a way to retry.
 */
import { ActionIcon, Button, CloseButton, NativeSelect, Pill, Text, TextInput } from '@mantine/core';
import { useDebouncedValue, useHotkeys } from '@mantine/hooks';
import { IconSearch } from '@tabler/icons-react';
import { type ReactNode, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { ALL_CATEGORIES, limitedCategories } from '#shared/records/layout/categories.ts';
import { searchWords } from '#shared/text.ts';
import { text, type Text as Wording } from '../../data/text.ts';
import { Slots } from '../../shell/extensions.tsx';
import { isDialogOpen } from '../../ui/pages/awaited-page.ts';
import { Empty, Failed, Loading } from '../../ui/pages/states.tsx';
import { type BlockProps, historyTools } from '../extension-points.ts';
import { useIsDietitian } from '../layout/record-layout.ts';
import { ReadFailure } from '../page/read-failure.tsx';
import { useHistoryCategories } from './categories.ts';
import classes from './history.module.css';
import { dayOf, itemsOfCategory, useHistoryItems } from './history-items.ts';
import type { HistoryItem } from './history-kind.ts';
import { HistoryList } from './history-list.tsx';
import { matchesWords, withDocumentTexts } from './search.ts';
import { useDocumentTexts } from './use-document-texts.ts';

/** The patient's history, narrowed by category, by day and by words. */
export function HistoryColumn({ patientId, item: block }: BlockProps) {
  const { t } = useTranslation();
  const history = useHistoryItems(patientId);
  // The block's default is only the starting value: a later change of the block doesn't move the
  // selection.
  const [category, setCategory] = useState(block.defaultCategory ?? ALL_CATEGORIES);
  const [day, setDay] = useState<string | null>(null);
  const [query, setQuery] = useState<string | null>(null);
  const [settled] = useDebouncedValue(query, 150);
  // Typing waits for 150 ms of rest, but emptying or closing the search counts at once. After
  // Escape, `settled` may still hold the old words for a moment, while `searched` is already
  // empty.
  const searched = query?.trim() ? (settled ?? '') : '';
  const words = useMemo(() => searchWords(searched), [searched]);
  // The plain state setter: it takes the element that is drawn at the end of the column, and null
  // removes it.
  const [dialog, openDialog] = useState<ReactNode>(null);

  // One category within the limit is enough to admit an item, and without a limit all are
  // admitted. While nothing is loaded, the result stays undefined through the steps below, which
  // is how the column tells loading from an empty history.
  const admitted = useMemo(() => {
    const limit = limitedCategories(block);
    return history.items?.filter(({ categories }) => !limit || categories.some((key) => limit.includes(key)));
  }, [history.items, block]);
  // The whole history leaves out what is shown elsewhere on the page, unless the block has a limit
  // of its own. Such items still count in `counts`.
  const ofCategory = useMemo(
    () =>
      category === ALL_CATEGORIES
        ? admitted?.filter(({ isShownElsewhere }) => limitedCategories(block) || !isShownElsewhere)
        : admitted && itemsOfCategory(admitted, category),
    [admitted, category, block],
  );
  const texts = useDocumentTexts(patientId, searched.trim());
  const documentText = t('historyColumn.searchDocumentText', 'Texte du document');
  const items = useMemo(() => {
    const ofDay = ofCategory?.filter((item) => !day || dayOf(item) === day);
    // The document texts are added before matching, so that a document can be found by its content
    // alone. Without words, this step is skipped.
    return words.length && ofDay
      ? withDocumentTexts(ofDay, texts.found, documentText).filter((item) => matchesWords(item, words))
      : ofDay;
  }, [ofCategory, day, words, texts.found, documentText]);

  const limit = limitedCategories(block);
  const counts = useMemo(() => countByCategory(admitted ?? []), [admitted]);
  // Categories without items are left out, except the chosen one: without its option, the selector
  // couldn't show the current value. It then reads 0.
  const options = useHistoryCategories(history.own.data?.consultationDataTypes ?? [])
    .filter(({ key }) => !limit || limit.includes(key))
    .map((option) => ({
      ...option,
      count: counts.get(option.key),
    }))
    .filter(({ key, count }) => count || key === category);
  // Makes the options of one group. `isOwn` is missing on declared categories, which therefore
  // count as not own.
  const entriesOf = (ofOwn: boolean) =>
    options
      .filter(({ isOwn = false }) => isOwn === ofOwn)
      .map(({ key, label, count = 0 }) => (
        <option key={key} value={key}>
          {`${label} (${count})`}
        </option>
      ));
  const ownEntries = entriesOf(true);
  const ownGroup = useIsDietitian()
    ? t('historyColumn.taggedFiles', 'Fichiers par type')
    : t('historyColumn.regiboxAndTaggedFiles', 'Résultats et fichiers par type');
  const all = t('historyColumn.allOverview', 'Tout l’historique');
  const scope = options.find(({ key }) => key === category)?.label ?? all;
  // Search words don't count here. If the whole history was searched in vain, there is nothing to
  // widen, so no button is offered.
  const isNarrowed = category !== ALL_CATEGORIES || day !== null;
  // Leaves the query alone, so that the same words are searched again in the whole history.
  const showAll = () => {
    setCategory(ALL_CATEGORIES);
    setDay(null);
  };

  // Without the selector, the toolbar is missing too, and with it the search. A caption names the
  // category instead.
  const hasSelector = block.showCategorySelect ?? true;
  // The key of the list holds the category, the day and the words, so narrowing differently mounts
  // a new list. An empty list says nothing if parts of the own history failed and neither category
  // nor day is chosen, because "nothing yet" could be untrue then.
  return (
    <div className={classes.column}>
      {!hasSelector && (
        <h2 className={classes.caption}>
          {category === ALL_CATEGORIES ? all : `${t('historyColumn.title', 'Historique')} — ${scope}`}
        </h2>
      )}
      {hasSelector && (
        <Toolbar {...{ query, setQuery }} scope={scope} count={words.length ? items?.length : undefined}>
          <NativeSelect
            aria-label={t('historyColumn.category', 'Catégorie')}
            value={category}
            onChange={({ currentTarget: { value } }) => {
              setCategory(value);
              // A category is shown over all days, whereas going back to the whole history keeps
              // the chosen day.
              if (value !== ALL_CATEGORIES) setDay(null);
            }}
          >
            <option value={ALL_CATEGORIES}>{all}</option>
            {entriesOf(false)}
            {ownEntries.length > 0 && <optgroup label={ownGroup}>{ownEntries}</optgroup>}
          </NativeSelect>
          <div className={classes.tools} data-toolbar>
            <Slots point={historyTools} props={{ patientId }} />
          </div>
        </Toolbar>
      )}
      {day && (
        <Pill
          className={classes.day}
          withRemoveButton
          onRemove={() => setDay(null)}
          removeButtonProps={{
            'aria-label': t('historyColumn.allDays', 'Afficher tous les jours'),
            'aria-hidden': false,
            tabIndex: 0,
          }}
        >
          {printedDay(day)}
        </Pill>
      )}
      <Failures {...history} />
      {texts.hasFailed && (
        <ReadFailure
          part={t('historyColumn.parts.documentTexts', 'le texte des documents')}
          retry={texts.retry}
        />
      )}
      {!items ? (
        history.failed?.error ? (
          <Failed error={history.failed.error} retry={history.failed.refetch} />
        ) : (
          <Loading />
        )
      ) : items.length ? (
        <HistoryList
          key={`${category} ${day} ${words}`}
          {...{ patientId, items, words, setDay, openDialog }}
          answered={history.answered}
        />
      ) : history.own.data?.failed.length && !isNarrowed ? null : (
        <Empty
          action={
            isNarrowed &&
            hasSelector && (
              <Button variant="default" onClick={showAll}>
                {words.length
                  ? t('historyColumn.searchEverywhere', 'Rechercher partout')
                  : t('historyColumn.showAll', 'Tout afficher')}
              </Button>
            )
          }
        >
          {words.length
            ? t('historyColumn.searchNothingFound', 'Aucun résultat pour « {{query}} ».', {
                query: searched.trim(),
              })
            : t('historyColumn.empty', 'Rien pour l’instant.')}
        </Empty>
      )}
      {dialog}
    </div>
  );
}

/**
 * An item counts once under each of its categories, so the sum can exceed the number of items: one
 * in A and B and one in A give 2 for A and 1 for B.
 */
function countByCategory(items: readonly HistoryItem[]): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const { categories } of items)
    for (const key of categories) counts.set(key, (counts.get(key) ?? 0) + 1);
  return counts;
}

interface ToolbarProps {
  /** Null while the search is closed. */
  query: string | null;
  setQuery(query: string | null): void;
  /**
   * The label of the chosen category, which the placeholder names as the place of the search.
   */
  scope: string;
  /**
   * Undefined without search words or before the history is loaded, and then no number appears.
   * Zero is shown as a result.
   */
  count: number | undefined;
  children: ReactNode;
}

function Toolbar({ query, setQuery, scope, count, children }: ToolbarProps) {
  const { t } = useTranslation();
  const button = useRef<HTMLButtonElement>(null);
  const input = useRef<HTMLInputElement>(null);
  // Also runs while the search is open: the typed text stays and is selected, ready to be
  // overwritten. On the first opening, the input doesn't exist yet, and its `autoFocus` does the
  // work.
  const open = () => {
    setQuery(query ?? '');
    input.current?.select();
  };
  // The input disappears with the query, so the focus goes back to the button instead of getting
  // lost.
  const close = () => {
    setQuery(null);
    button.current?.focus();
  };
  // With several lists on the page, the key belongs to the first.
  const isFirst = () => document.querySelector('[data-history-search]') === button.current;
  // The empty array lifts the default exception for inputs, so the key also works while the user
  // is typing in a field.
  useHotkeys([['mod+F', () => !isDialogOpen() && isFirst() && open()]], []);
  const placeholder = t('historyColumn.searchPlaceholder', 'Rechercher dans : {{scope}}', { scope });
  const label = t('historyColumn.search', 'Rechercher dans l’historique');
  return (
    <div className={classes.toolbar}>
      {children}
      <ActionIcon
        ref={button}
        data-history-search
        aria-label={label}
        title={`${label} (Ctrl+F)`}
        onClick={open}
      >
        <IconSearch size={18} />
      </ActionIcon>
      {query !== null && (
        <div className={classes.search}>
          <TextInput
            ref={input}
            autoFocus
            aria-label={placeholder}
            placeholder={placeholder}
            value={query}
            onChange={({ currentTarget }) => setQuery(currentTarget.value)}
            onKeyDown={(event) => {
              // While an input method is composing, Escape belongs to it and must not close the
              // search.
              if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
              // Keeps handlers further up from acting on the same Escape.
              event.stopPropagation();
              close();
            }}
          />
          <Text role="status" size="xs" c="dimmed">
            {count !== undefined &&
              t('historyColumn.searchResults', {
                count,
                defaultValue_one: '{{count}} résultat',
                defaultValue_other: '{{count}} résultats',
              })}
          </Text>
          <CloseButton aria-label={t('historyColumn.searchClose', 'Fermer la recherche')} onClick={close} />
        </div>
      )}
    </div>
  );
}

const consultations = text('historyColumn.parts.consultations', 'les consultations');
const documents = text('historyColumn.parts.documents', 'des ordonnances ou des documents');
const latestEntries = text('historyColumn.parts.latest', 'les dernières entrées');
/**
 * Wordings for the failed members of the own history; those not listed here are reported as
 * `documents`. Consultations and their types share one object, so the set in `Failures` names them
 * once if both have failed.
 */
const partNames: Record<string, Wording> = {
  consultations,
  consultationDataTypes: consultations,
  files: text('historyColumn.parts.files', 'les fichiers'),
  memos: text('historyColumn.parts.memos', 'les notes'),
};

/** An incomplete history must not pass for the whole one. */
function Failures({
  own,
  others,
  added,
}: Pick<ReturnType<typeof useHistoryItems>, 'own' | 'others' | 'added'>) {
  const { t } = useTranslation();
  const { colleagues = [], failed = [] } = others.data ?? {};
  // If the whole request failed, no names are known, and a general wording takes their place.
  // Otherwise it lists the doctors whose history is missing, and those of whose history only a
  // part was read.
  const names = others.error
    ? [t('record.parts.colleagues', 'vos confrères')]
    : [...failed, ...colleagues.filter((history) => history.failed.length)].map(
        ({ doctorName }) => doctorName,
      );
  const parts = (own.data?.failed ?? []).map((member) => partNames[member] ?? documents);
  // Data together with an error means that an earlier answer is still on screen, so what may be
  // missing is the newest entries.
  if (own.data && own.error) parts.push(latestEntries);
  return (
    <div className={classes.failures}>
      {parts.length > 0 && (
        <ReadFailure
          part={[...new Set(parts)].map(({ key, french }) => t(key, french)).join(', ')}
          retry={own.refetch}
        />
      )}
      {added.map(
        ({ error, refetch, addition }) =>
          error &&
          addition && (
            <ReadFailure key={addition.key} part={t(addition.key, addition.french)} retry={refetch} />
          ),
      )}
      {names.length > 0 && (
        <ReadFailure
          part={t('historyColumn.ofColleagues', 'l’historique chez {{names}}', { names: names.join(', ') })}
          retry={others.refetch}
        />
      )}
    </div>
  );
}
