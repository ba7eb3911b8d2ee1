/*
 * Holds the label options as one state, put together from two stored answers and the choices made
 * since, and offers the fields that edit them. A choice goes into local state first and to the
 * server after that, so the screen doesn't wait. Font and printer choices take different routes:
 * the font is saved through a request whose failure is marked on its field, the rest through a
 * shared action. The field components get the hook's whole result from their parent and keep no
 * state.
 */
import { Checkbox, Select } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { labelSettingsOf, type PatientLabelPrintSettings } from '#shared/documents/patient-label.ts';
import { notifyError } from '../../data/notifications.ts';
import { type AnswerOf, useAction, useAnswer, useRequest } from '../../data/operations.ts';
import { otherMembersStay } from '../../ui/edit/use-edit.ts';
import { DEFAULT_PRINTER } from '../../ui/print/fast-print.ts';

type FontField = 'fontSize' | 'lineHeight';
type Feed = AnswerOf<'get-printers-config'>['settings']['label'];
type Choices = Partial<PatientLabelPrintSettings & Feed & { printer: string }>;

/** The doctor's font and this computer's label printer. A choice shows at once, even if it can't be stored. */
export function useLabelOptions() {
  const request = useRequest();
  const stored = useAnswer('get-patient-label-print-settings', {});
  const config = useAnswer('get-printers-config', {});
  const keep = useAction('set-printers-config');
  // Holds just what was chosen since mounting; a member that is absent here falls back to the
  // stored value.
  const [chosen, setChosen] = useState<Choices>({});
  const [unsaved, setUnsaved] = useState<Partial<Record<FontField, boolean>>>({});
  const choose = (choice: Choices) => setChosen((before) => ({ ...before, ...choice }));
  // Later spreads win: with a stored font size of 9 and a chosen 11, `settings.fontSize` is 11.
  // The three names taken out belong to the printer, and what remains is passed on as the font
  // settings.
  const { printer, orientation, printImmediately, ...settings } = {
    printer: config.data?.label ?? DEFAULT_PRINTER,
    ...(config.data?.settings.label ?? ({ orientation: 'horizontal', printImmediately: false } as Feed)),
    ...labelSettingsOf(stored.data),
    ...chosen,
  };
  return {
    ...{ printer, orientation, printImmediately, settings, unsaved },
    isLoading: stored.isPending || config.isPending,
    setPrinter(name: string) {
      choose({ printer: name });
      keep.mutate({ label: name });
    },
    setFeed(change: Partial<Feed>) {
      choose(change);
      // Sends both members with the change last. Choosing "vertical" while `printImmediately` is
      // true sends the two together, so the other one isn't dropped from the stored object.
      keep.mutate({ settings: { label: { orientation, printImmediately, ...change } } });
    },
    async setFont(field: FontField, value: number) {
      choose({ [field]: value });
      // Clears the mark of an earlier failure before trying again.
      setUnsaved((before) => ({ ...before, [field]: false }));
      try {
        // Just the changed field is sent, so the other one isn't written with a value that may be
        // out of date here.
        await request('set-patient-label-print-settings', {
          value: { [field]: value },
          base: otherMembersStay,
        });
      } catch (error) {
        // The chosen value stays on screen; the mark tells that it isn't stored.
        notifyError(error);
        setUnsaved((before) => ({ ...before, [field]: true }));
      }
    },
  };
}

type Props = { options: ReturnType<typeof useLabelOptions> };

const offered = { fontSize: [6, 7, 8, 9, 10, 11, 12, 14], lineHeight: [0.9, 1, 1.1, 1.2, 1.3, 1.5] };

export function LabelFontFields({ options: { settings, unsaved, isLoading, setFont } }: Props) {
  const { t } = useTranslation();
  // A stored value outside the offered ones, such as 13, is added at the end of the list, as the
  // select couldn't show it otherwise. The set drops it if it is offered already.
  const select = (field: FontField, label: string, unit = '') => (
    <Select
      label={label}
      disabled={isLoading}
      // Choosing the same value again retries a save that failed.
      allowDeselect={false}
      onOptionSubmit={(value) => setFont(field, Number(value))}
      value={String(settings[field])}
      data={[...new Set([...offered[field], settings[field]])].map((value) => ({
        value: String(value),
        label: value + unit,
      }))}
      error={unsaved[field] && t('patientLabelPrint.settingNotSaved', 'Non enregistré. Réessayez.')}
    />
  );
  return (
    <>
      {select('lineHeight', t('interfacePage.labelPrintLineHeight', 'Interligne'))}
      {select('fontSize', t('interfacePage.labelPrintFontSize', 'Taille du texte'), ' pt')}
    </>
  );
}

export function PrintImmediatelyField({ options: { printImmediately, isLoading, setFeed } }: Props) {
  const { t } = useTranslation();
  return (
    <Checkbox
      label={t('patientLabelPrint.printImmediately', 'Imprimer sans aperçu')}
      disabled={isLoading}
      checked={printImmediately}
      onChange={(event) => setFeed({ printImmediately: event.currentTarget.checked })}
    />
  );
}
