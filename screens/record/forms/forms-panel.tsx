/*
 * Keeps the patient's open forms on screen, each as a column that can be resized or as a dialog,
 * according to the display settings. The list picks the registered forms that have an entry, a
 * small wrapper follows each entry, and the host draws the form's content and hands it the draft
 * and the ways to close. Entries and drafts live in a store outside these components, mode and
 * width in the settings. Only the width during a drag is local, and it is saved when the drag
 * ends.
 */
import { ActionIcon, CloseButton, Tooltip } from '@mantine/core';
import { IconAppWindow, IconLayoutSidebarRight } from '@tabler/icons-react';
import { memo, type PointerEvent, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  clampPanelWidth,
  displayOf,
  type HistoryActionDisplayConfig,
  withMode,
  withPanelWidth,
} from '#shared/records/layout/action-display.ts';
import { useOpenPatientsSlice } from '../../patients/open/open-patients.ts';
import { SlotContent, useExtensions } from '../../shell/extensions.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { askToGiveUp } from '../../ui/pages/unsaved.ts';
import { recordForms } from '../extension-points.ts';
import { trackPointerDrag } from '../layout/pointer-drag.ts';
import { useActionDisplay } from '../layout/record-layout.ts';
import classes from './forms.module.css';
import { isJustOpened, leaveForm, type PatientFormEntry } from './open-forms.ts';
import type { RecordForm } from './record-form.ts';
import { usePatientForms } from './use-forms.ts';

/** The patient's open forms, each as a column of the record or as a dialog. */
export const FormsPanel = memo(function FormsPanel({ patientId }: { patientId: number }) {
  const forms = usePatientForms(patientId);
  const registered = useExtensions(recordForms);
  const isOpen = (form: RecordForm) => forms.entryOf(form) !== undefined;
  // Redrawn only when a form opens or closes.
  useOpenPatientsSlice(() =>
    registered
      .filter(isOpen)
      .map(({ displayKey }) => displayKey)
      .join(),
  );
  // The filter runs again because the slice above serves only to trigger a redraw. It gives a
  // joined string since equal strings compare as equal, while a new array would differ each time.
  return registered
    .filter(isOpen)
    .map((form) => <FormIfOpen key={form.displayKey} patientId={patientId} form={form} />);
});

interface Props {
  patientId: number;
  form: RecordForm;
}

function FormIfOpen({ patientId, form }: Props) {
  const forms = usePatientForms(patientId);
  const entry = useOpenPatientsSlice(() => forms.entryOf(form));
  // The key makes React build the host anew when the form is opened again, so no local state
  // passes from one opening to the next. The entry can already be gone here, and then nothing is
  // drawn.
  return entry && <FormHost key={entry.instance} {...{ patientId, form, entry }} />;
}

function FormHost({ patientId, form, entry }: Props & { entry: PatientFormEntry }) {
  const { t } = useTranslation();
  const forms = usePatientForms(patientId);
  const [config, save] = useActionDisplay();
  // Null means that no drag is under way and the saved width applies.
  const [draggedWidth, setDraggedWidth] = useState<number | null>(null);
  const { instance, opening, draft } = entry;
  const { formType = '' } = opening;
  const { mode, width } = displayOf(config, form, formType);
  // A dialog takes the focus in any case, a column only when its form has just been opened, so one
  // that is merely drawn again leaves the focus where it is.
  const takesFocus = mode === 'modal' || isJustOpened(instance);
  // The outer function does nothing on mounting; it only returns the cleanup, which runs when the
  // host goes away.
  useEffect(() => () => leaveForm(instance), [instance]);

  const close = () => forms.close(form, instance);
  // Closes at once without a draft, otherwise only if the user agrees to give it up. `close`
  // itself doesn't ask.
  const cancel = async () => (!forms.hasDraft(form) || (await askToGiveUp())) && close();
  const setDraft = (typed: unknown) => forms.setDraft(form, instance, typed);
  // The other props hold the values of this render, while `entry()` reads the store at the moment
  // it is called.
  const content = (
    <SlotContent
      slot={form}
      props={{
        ...{ ...opening, patientId, takesFocus, draft, setDraft, close, cancel },
        entry: () => forms.entryOf(form),
      }}
    />
  );
  const title = t(form.label.key, form.label.french);
  const toggle = !form.isAlwaysPanel && <ModeToggle {...{ form, config, save }} />;

  if (mode === 'modal') {
    return (
      // What is typed is a draft, about which `cancel` asks.
      <Dialog title={title} size={form.dialogSize ?? '85%'} isChanged={false} onClose={cancel}>
        {content}
        <div className={classes.dialogToggle}>{toggle}</div>
      </Dialog>
    );
  }
  return (
    <section className={classes.panel} style={{ width: draggedWidth ?? width }} aria-label={title}>
      <header>
        <h2>{title}</h2>
        {toggle}
        <CloseButton aria-label={t('ui.close', 'Fermer')} onClick={cancel} />
      </header>
      <div className={classes.body}>{content}</div>
      <FormPanelResizeHandle
        onDrag={setDraggedWidth}
        onResize={(pixels) => save(withPanelWidth(config, form, formType, pixels))}
      />
    </section>
  );
}

function ModeToggle(props: {
  form: RecordForm;
  config: HistoryActionDisplayConfig;
  save(config: HistoryActionDisplayConfig): void;
}) {
  const { form, config, save } = props;
  const { t } = useTranslation();
  // The mode belongs to the form as a whole, so no form type is given, unlike for the width.
  const isPanel = displayOf(config, form).mode === 'panel';
  const label = isPanel
    ? t('patientForms.toModal', 'Afficher dans une fenêtre')
    : t('patientForms.toPanel', 'Afficher à côté du dossier');
  return (
    <Tooltip label={label}>
      <ActionIcon
        aria-label={label}
        data-testid="form-display-toggle"
        data-form-display={isPanel ? 'panel' : 'modal'}
        onClick={() => save(withMode(config, form, isPanel ? 'modal' : 'panel'))}
      >
        {isPanel ? <IconAppWindow size={18} /> : <IconLayoutSidebarRight size={18} />}
      </ActionIcon>
    </Tooltip>
  );
}

/**
 * In milliseconds, from the end of the first click to the next press.
 */
const DOUBLE_CLICK_INTERVAL = 400;

/** Drags a panel's edge. A double click gives null, for the default width. */
function FormPanelResizeHandle(props: {
  onDrag(width: number | null): void;
  onResize(width: number | null): void;
}) {
  const { onDrag, onResize } = props;
  const { t } = useTranslation();
  // The drag's overlay swallows the browser's own double click.
  const lastClick = useRef(Number.NEGATIVE_INFINITY);
  // Follows one press on the edge until its release. Moves only change the width on screen; the
  // release decides whether it was a click or a width to save.
  const start = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    event.preventDefault();
    // A click that ended at 1000 ms and a press at 1350 are 350 apart, so the default width is
    // restored and no drag begins.
    if (performance.now() - lastClick.current < DOUBLE_CLICK_INTERVAL) return onResize(null);
    const panel = event.currentTarget.parentElement!;
    const startWidth = panel.offsetWidth;
    // Measured once, before the drag changes the layout.
    const gain = widthPerPixel(panel);
    let width = startWidth;
    const onMove = (distance: number) => {
      // Computed from the starting width and the whole distance, so rounding doesn't add up. From
      // 400 with a distance of -50 and a gain of -1 it asks for 450, which is then kept within the
      // limits.
      width = clampPanelWidth(startWidth + distance * gain);
      onDrag(width);
    };
    trackPointerDrag(event.currentTarget, event, 'x', onMove, () => {
      // Only a press that leaves the width as it was counts as the first half of a double click.
      if (width === startWidth) lastClick.current = performance.now();
      else onResize(width);
      // Comes after the save, so the panel isn't told to return to its old width first.
      onDrag(null);
    });
  };
  const title = t(
    'patientForms.resizeHint',
    'Glisser pour changer la largeur, double-cliquer pour la rétablir',
  );
  return <div className={classes.handle} title={title} onPointerDown={start} />;
}

/** The columns on both sides give way, so the panel must grow by more than the pointer moves for its edge to follow. */
function widthPerPixel(panel: HTMLElement): number {
  // In the last column, moving the pointer to the left widens the panel, hence the negative sign.
  if (!panel.nextElementSibling) return -1;
  const columns = [...panel.parentElement!.children];
  const growthOf = (some: Element[]) =>
    some.reduce((sum, each) => sum + Number(getComputedStyle(each).flexGrow), 0);
  // When the panel grows, the columns to its right give up only this share, and its right edge
  // moves by just that much. With equal growth on both sides the share is 0.5, so the panel must
  // grow by 2 pixels for each pixel of the pointer.
  const share = growthOf(columns.slice(columns.indexOf(panel) + 1)) / growthOf(columns);
  // If no column can grow, the division is 0 by 0 and the panel follows the pointer one to one.
  // The lower limit of 0.1 keeps the factor at 10 or less and avoids a division by zero.
  return Number.isNaN(share) ? 1 : 1 / Math.max(0.1, share);
}
