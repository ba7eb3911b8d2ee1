/*
 * Lays out the composer: a bar of tabs, one editor for each tab, and the print dialog. What is
 * written lives in the `Composer` store, while this component derives from it which tabs show,
 * which is current and whether printing is possible. Tabs come from an extension point and are
 * matched by key to the history actions that give them icon and label. `useComposerDrafts` ties
 * the store to the life of the record, opening it, loading the drafts and flushing them on the way
 * out.
 */
import { ActionIcon, Button, Indicator, Pill } from '@mantine/core';
import { useHotkeys, useWindowEvent } from '@mantine/hooks';
import { IconPrinter } from '@tabler/icons-react';
import { useQuery } from '@tanstack/react-query';
import { type CSSProperties, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { shownComposerTabs } from '#shared/records/layout/history-actions.ts';
import { useSlice } from '../../data/observable.ts';
import { text } from '../../data/text.ts';
import { type BlockProps, fillControls, historyActions } from '../../record/extension-points.ts';
import { useRecordSettings } from '../../record/layout/record-layout.ts';
import { ReadFailure } from '../../record/page/read-failure.tsx';
import { useDraftMark } from '../../record/store/draft-mark.ts';
import { SlotContent, Slots, useExtensions } from '../../shell/extensions.tsx';
import { isDialogOpen, isPatientComing } from '../../ui/pages/awaited-page.ts';
import { useSaveBeforeClose } from '../../ui/pages/save-before-close.ts';
import { type ComposerTab, composerTabs } from '../extension-points.ts';
import { useDrugSearch } from '../lines/use-search.ts';
import { ForgottenFirst } from '../print/forgotten-first.tsx';
import classes from './composer.module.css';
import { medicinesTarget, textTarget } from './fill.ts';
import { type Composer, useComposer } from './store.ts';

const markLabel = text('composer.prescription', 'Ordonnance');

/** Where prescriptions are written. F8 goes there, and again to the next tab; Ctrl+P prints. */
export function ComposerBlock({ patientId, item }: BlockProps) {
  const { t } = useTranslation();
  const composer = useComposer(patientId);
  const drafts = useComposerDrafts(composer);
  useDraftMark(patientId, composer, 'prescription', markLabel);
  const config = useRecordSettings().data?.historyActions;
  const actions = useExtensions(historyActions);
  const all = useExtensions(composerTabs);
  const chosen = useSlice(composer, (state) => state.tab);
  const isLetter = useSlice(composer, (state) => state.isLetter);
  // Joined to one string because strings compare by value, while a new array would differ from the
  // last one each time. With nothing filled, `''.split(',')` gives `['']`, which the lookup below
  // drops since it matches no tab.
  const filled = useSlice(composer, (state) =>
    all.flatMap((tab) => (tab.isFilled(state) ? tab.key : [])).join(),
  ).split(',');
  // A tab that the doctor has hidden still shows while it holds something, such as lines ticked in the history.
  const keys = new Set([...(config ? shownComposerTabs(config) : []), ...filled]);
  // The set keeps the order of insertion and drops repeats: with text and analyses shown, and
  // analyses and medications filled, the tabs are text, analyses, medications. A key without a
  // registered tab is left out.
  const tabs = [...keys].flatMap((key) => all.find((tab) => tab.key === key) ?? []);
  // Falls back to the first tab when the chosen one isn't shown, and is undefined when there are
  // no tabs.
  const current = tabs.find(({ key }) => key === chosen) ?? tabs[0];
  // Reads the store at the time of the call, not the state of the last render, so `print` can ask
  // again after the blur.
  const isUnfinished = () => !!current?.isUnfinished?.(composer.state);
  // An unfinished entry counts as printable although its tab may not be filled yet, since `print`
  // gives it the chance to be completed first.
  const canPrint = useSlice(composer, isUnfinished) || (!!current && filled.includes(current.key));
  // Holds the tab that was current when printing began, so the dialog stays with it if another tab
  // becomes current.
  const [printed, setPrinted] = useState<ComposerTab | null>(null);
  const box = useRef<HTMLDivElement>(null);

  // Stores the fallback, so that others who read `state.tab` see the tab on screen. It waits for
  // the settings: until they arrive only filled tabs are known, and a chosen but empty text tab
  // would be replaced by filled medications.
  useEffect(() => {
    if (current && current.key !== chosen && config) composer.set({ tab: current.key });
  }, [composer, current, chosen, config]);
  // Each editor is mounted, so that its field can take the focus at once.
  const field = () => box.current?.querySelector<HTMLElement>('[data-current] [data-composer-focus]');
  function show(tab: ComposerTab | undefined) {
    // The flush renders the new tab at once. Without it `field()` would still find the old
    // `[data-current]` editor and focus the wrong field. What `finish` returns is stored in the
    // same step as the tab.
    if (tab) flushSync(() => composer.set({ tab: tab.key, ...tab.finish?.(composer.state) }));
    field()?.focus();
  }
  function print() {
    if (isUnfinished()) {
      // Leaving the field lets its editor take over what was typed, and the flush applies this
      // before the next check. The focus then returns, so that if the entry is still unfinished
      // the doctor stands in it and no dialog opens.
      flushSync(() => field()?.blur());
      field()?.focus();
    }
    if (current && !isUnfinished()) setPrinted(current);
  }
  const isFree = () => !isDialogOpen() && !isPatientComing();
  // Wraps around: from the last of three tabs, (2 + 1) % 3 leads back to the first.
  const next = () => tabs[(tabs.indexOf(current!) + 1) % tabs.length];
  // The empty list at the end replaces the default one of ignored tags. Otherwise neither key
  // would work while the cursor is in an input or a textarea, which is where it is while writing.
  useHotkeys(
    [
      ['F8', () => isFree() && show(box.current?.contains(document.activeElement) ? next() : current)],
      ['mod+P', () => isFree() && canPrint && print()],
    ],
    [],
  );

  const actionOf = ({ key }: ComposerTab) => actions.find((action) => action.key === key)!;
  const labelOf = (tab: ComposerTab) => t(actionOf(tab).label.key, actionOf(tab).label.french);
  // Stands after the hooks, which have to run in the same order at each render.
  if (!current) return null;
  return (
    <div
      ref={box}
      className={classes.composer}
      data-printing={printed ? '' : undefined}
      data-fits-content={item.unit === '%' && !config?.composerFullHeight ? '' : undefined}
      style={{ '--rows': config?.composerRows ?? 1 } as CSSProperties}
    >
      <div className={classes.bar} data-toolbar>
        {tabs.map((tab) => {
          const { icon: Icon } = actionOf(tab);
          return (
            <Indicator key={tab.key} size={7} offset={4} disabled={!filled.includes(tab.key)}>
              <ActionIcon
                variant={tab === current ? 'light' : undefined}
                color={tab === current ? 'var(--accent-text)' : undefined}
                aria-pressed={tab === current}
                aria-label={labelOf(tab)}
                title={`${labelOf(tab)} (F8)`}
                onClick={() => show(tab)}
              >
                <Icon size={18} color={config?.iconColors?.[tab.key]} />
              </ActionIcon>
            </Indicator>
          );
        })}
        <h2>
          {isLetter && current.key === 'text' ? (
            <Pill
              withRemoveButton
              removeButtonProps={{
                'aria-hidden': false,
                tabIndex: 0,
                'aria-label': t('composer.endLetter', 'Ne pas en faire une lettre'),
              }}
              onRemove={() => composer.set({ isLetter: false })}
            >
              {t('editPrescription.kindLetter', 'Lettre')}
            </Pill>
          ) : (
            labelOf(current)
          )}
        </h2>
        <ComposerFill composer={composer} tab={current.key} />
        <Button
          variant="default"
          size="compact-sm"
          flex="none"
          title="Ctrl+P"
          aria-keyshortcuts="Control+P"
          data-demo="print-prescription"
          leftSection={<IconPrinter size={16} />}
          disabled={!canPrint}
          onClick={print}
        >
          {t(current.printLabel.key, current.printLabel.french)}
        </Button>
      </div>
      {drafts.error && (
        <ReadFailure part={t('composer.drafts', 'l’ordonnance en cours')} retry={drafts.refetch} />
      )}
      {tabs.map((tab) => (
        <div
          key={tab.key}
          className={classes.editor}
          data-current={tab === current ? '' : undefined}
          style={{ display: tab === current ? undefined : 'none' }}
        >
          <SlotContent slot={tab.editor} props={{ patientId }} />
        </div>
      ))}
      {printed && (
        <ForgottenFirst composer={composer} tab={printed} onClose={() => setPrinted(null)}>
          <SlotContent slot={printed.printDialog} props={{ patientId, onClose: () => setPrinted(null) }} />
        </ForgottenFirst>
      )}
    </div>
  );
}

/** Fills the medicines or the text from what was dictated. Analyses are ticked in their own picker. */
function ComposerFill({ composer, tab }: { composer: Composer; tab: ComposerTab['key'] }) {
  const { t } = useTranslation();
  const drugs = useDrugSearch();
  if (tab === 'analyses') return null;
  // The target is built anew at each render, but it reads the composer only when its functions are
  // called.
  const [target, title] =
    tab === 'text'
      ? [textTarget(composer), t('aiDictation.fill.textTitle', 'Continuer le texte d’après la dictée')]
      : [
          medicinesTarget(composer, drugs),
          t('aiDictation.fill.medicinesTitle', 'Ajouter les médicaments d’après la dictée'),
        ];
  // The key remounts the controls when the target changes, so no state of a text filling carries
  // over to the medicines.
  return <Slots key={target.key} point={fillControls} props={{ target, title }} />;
}

/** Reads the drafts when the record opens and after each change of it, and stores them on every way out. */
export function useComposerDrafts(composer: Composer) {
  useSaveBeforeClose(() => composer.drafts.flush());
  useWindowEvent('pagehide', () => composer.drafts.flushQuietly());
  // Effects run in their order in the component, so `open()` comes before the query below starts
  // its first read. The cleanup belongs to the composer of its own run: on a change of record the
  // old one is flushed, then the new one opened.
  useEffect(() => {
    composer.open();
    return () => composer.drafts.flushQuietly();
  }, [composer]);
  return useQuery({
    queryKey: ['get-auto-savings-by-patient-id', { patientId: composer.patientId }, composer.doctor ?? null],
    // `load()` puts the drafts into the composer itself. The block above takes only the error and
    // `refetch` from the query.
    queryFn: () => composer.load(),
    refetchOnMount: 'always',
  });
}
