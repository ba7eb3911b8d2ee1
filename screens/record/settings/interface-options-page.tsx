/*
 * Offers the options of the record that are not part of its layout, such as header buttons, the
 * copied text, letters, the composer, icon colours and growth charts. Header options go through an
 * edited copy that the sections share, while the history options are read from the settings and
 * written one member at a time. Switches save at once. Texts and the code limit wait for an
 * autosave, since they change with each key. Some number fields save when they lose the focus, so
 * that half-typed numbers are not stored.
 */
import { Button, Group, Menu, NumberInput, Switch, Textarea } from '@mantine/core';
import { IconChevronDown } from '@tabler/icons-react';
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import type { HistoryActionsConfig } from '#shared/records/layout/history-actions.ts';
import { useAction, useAnswer, useRequest } from '../../data/operations.ts';
import { otherMembersStay } from '../../ui/edit/use-edit.ts';
import { useAutosave } from '../../ui/forms/autosave.ts';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered, Failed } from '../../ui/pages/states.tsx';
import { LabelSettings } from '../labels/label-settings.tsx';
import { HeaderSwitchFields } from '../layout/header-switches.tsx';
import { type RecordSettings, useEditedHeaderDisplay, useRecordSettings } from '../layout/record-layout.ts';
import { ColorPicker } from '../layout/tools.tsx';
import { TemplateFieldsMenu } from './template-fields-menu.tsx';

/** The options of the record beside its layout. Every choice is saved as it is made. */
export function InterfaceOptionsSettingsPage() {
  return (
    <SettingsPage>
      <Answered by={useRecordSettings()}>{(settings) => <Options settings={settings} />}</Answered>
    </SettingsPage>
  );
}

function Options({ settings }: { settings: RecordSettings }) {
  const { t } = useTranslation();
  // The change function takes just the members that differ. The header, copy and label sections
  // all use this one pair, so they see each other's changes.
  const [display, change] = useEditedHeaderDisplay(settings.headerDisplay);
  // Undefined until the answer is there, so the scanner switch stays away until support is known.
  const canScan = useAnswer('get-scanner-config', {}).data?.isSupported;
  const saveActions = useAction('set-patient-history-actions');
  // The width field shows a " px" suffix, which is part of the text it saves from. parseInt reads
  // "320 px" as 320, where Number would give NaN. An empty field becomes 150, its lower limit.
  const saveWidth = useAction('set-patient-growth-charts-min-width');
  // There is no local copy, so a switch shows its new position once the settings themselves have
  // changed.
  const actions = settings.historyActions;
  // Sends just the given members, with a base that leaves the others as they are, so two options
  // changed one after the other don't undo each other. Null stands for no value: an emptied letter
  // preview gives Number("") = 0 and then null, which means the whole letter. The row count skips
  // an empty field instead, because it needs a number.
  const changeActions = (value: Partial<Record<keyof HistoryActionsConfig, boolean | number | null>>) =>
    saveActions.mutate({ value, base: otherMembersStay });
  return (
    <>
      <Section title={t('patientLayoutBuilder.templates.headerOptions', 'En-tête du patient')}>
        <HeaderSwitchFields value={display} onChange={change} />
        <Switch
          label={t('interfaceOptions.showNotes', 'Bouton des notes, même sans note')}
          checked={display.showNotes}
          onChange={(event) => change({ showNotes: event.currentTarget.checked })}
        />
        <Switch
          label={t('interfaceOptions.showTablet', 'Bouton de la tablette reMarkable')}
          checked={display.showRemarkableSyncButton}
          onChange={(event) => change({ showRemarkableSyncButton: event.currentTarget.checked })}
        />
        {canScan && (
          <Switch
            label={t('interfaceOptions.showScannerIcon', 'Bouton du scanner dans l’historique')}
            checked={display.showScannerIcon}
            onChange={(event) => change({ showScannerIcon: event.currentTarget.checked })}
          />
        )}
      </Section>
      <Section title={t('interfaceOptions.copy', 'Copier les données du patient')}>
        <Switch
          label={t('interfaceOptions.showCopyButton', 'Bouton de copie dans le dossier')}
          checked={display.showCopyButton}
          onChange={(event) => change({ showCopyButton: event.currentTarget.checked })}
        />
        {(display.showCopyButton || display.showPrintButton) && (
          <CopyTemplate stored={display.copyTemplate} />
        )}
      </Section>
      <LabelSettings display={display} onChange={change} />
      <Section title={t('interfacePage.consultation', 'Consultation')}>
        <Switch
          label={t(
            'interfaceOptions.saveWithoutAsking',
            'Enregistrer la consultation sans demander en quittant le dossier',
          )}
          checked={actions.saveConsultationWithoutAsking ?? false}
          onChange={({ currentTarget }) =>
            changeActions({ saveConsultationWithoutAsking: currentTarget.checked })
          }
        />
      </Section>
      <Section title={t('historyColumn.letters', 'Lettres')}>
        <NumberInput
          label={t('interfaceOptions.letterPreviewChars', 'Caractères montrés dans l’historique')}
          placeholder={t('interfaceOptions.wholeLetter', 'Toute la lettre')}
          defaultValue={actions.letterPreviewChars}
          min={1}
          allowDecimal={false}
          allowNegative={false}
          hideControls
          onBlur={({ currentTarget }) =>
            changeActions({ letterPreviewChars: Number(currentTarget.value) || null })
          }
        />
      </Section>
      <Section title={t('interfaceOptions.composer', 'Saisie des ordonnances')}>
        <Switch
          label={t('interfaceOptions.composerFullHeight', 'La saisie prend toute la hauteur de son bloc')}
          checked={actions.composerFullHeight ?? false}
          onChange={({ currentTarget }) => changeActions({ composerFullHeight: currentTarget.checked })}
        />
        {!actions.composerFullHeight && (
          <NumberInput
            label={t('interfaceOptions.composerRows', 'Lignes visibles au moins')}
            defaultValue={actions.composerRows ?? 1}
            min={1}
            max={20}
            allowDecimal={false}
            allowNegative={false}
            onChange={(value) => value !== '' && changeActions({ composerRows: Number(value) })}
          />
        )}
        <Switch
          label={t('interfaceOptions.addWeight', 'Indiquer le dernier poids sur les ordonnances')}
          checked={actions.addWeightByDefault ?? false}
          onChange={({ currentTarget }) => changeActions({ addWeightByDefault: currentTarget.checked })}
        />
      </Section>
      <FileIconColors stored={settings.historyIconColors} />
      <Section title={t('growthCharts.title', 'Croissance')}>
        <NumberInput
          label={t('interfaceOptions.growthChartsWidth', 'Largeur minimale d’une courbe')}
          suffix=" px"
          defaultValue={settings.growthChartsMinWidth}
          min={150}
          max={640}
          step={10}
          allowDecimal={false}
          allowNegative={false}
          onBlur={({ currentTarget }) =>
            saveWidth.mutate({ value: Number.parseInt(currentTarget.value, 10) || 150 })
          }
        />
      </Section>
      <Section title={t('interfaceOptions.fastInvoice', 'Facture rapide')}>
        <TopCodesLimit stored={settings.topCnsCodesLimit} />
      </Section>
    </>
  );
}

/** The colours of the icons before the files of the history. */
function FileIconColors({ stored }: { stored: RecordSettings['historyIconColors'] }) {
  // Saves one colour at a time, like the history options, so the other kinds keep theirs. A
  // cleared colour comes as undefined and is sent as null, to state the removal outright.
  const { t } = useTranslation();
  const save = useAction('set-history-icon-colors');
  // The keys are those under which the colours are stored, and their order here is the order on
  // the page. Just the last name is translated; the others are names of formats.
  const kinds = {
    pdf: 'PDF',
    doc: 'Word',
    csv: 'CSV',
    zip: 'ZIP',
    download: t('interfaceOptions.otherFiles', 'Autres fichiers'),
  };
  return (
    <Section title={t('interfaceOptions.fileIconColors', 'Couleurs des icônes de fichiers')}>
      <Group gap="lg">
        {Object.entries(kinds).map(([kind, name]) => (
          <Group key={kind} gap="xs">
            <ColorPicker
              label={t('interfaceOptions.colorOf', 'Couleur : {{name}}', { name })}
              value={stored[kind]}
              onChange={(color) => save.mutate({ value: { [kind]: color ?? null }, base: otherMembersStay })}
            />
            {name}
          </Group>
        ))}
      </Group>
    </Section>
  );
}

/**
 * Edits the text that is copied for a patient. It is shown while the copy or the print button is
 * switched on.
 */
function CopyTemplate({ stored }: { stored: string }) {
  const { t } = useTranslation();
  const request = useRequest();
  const types = useAnswer('get-consultation-data-types', {}).data ?? [];
  // Gives access to the caret and selection of the text area, which React state doesn't hold.
  const field = useRef<HTMLTextAreaElement>(null);
  // The stored text is just the starting value. Later changes of it don't disturb the typing.
  const [template, setTemplate] = useState(stored);
  // Sends this one member of the header display and not the switches beside it.
  const autosave = useAutosave((copyTemplate: string) =>
    request('set-patient-header-display', { value: { copyTemplate } }),
  );
  // Both typing and inserted fields come through here, so the text on the screen and the one
  // waiting to be saved stay the same.
  function change(changed: string) {
    setTemplate(changed);
    autosave.schedule(changed);
  }
  // Replaces the selection with the token, or inserts it at the caret when nothing is selected. In
  // "ab cd" with "cd" selected (3 to 5), the token "{x}" gives "ab {x}" and the caret goes to 3 +
  // 3 = 6.
  function insert(token: string) {
    const input = field.current;
    if (!input) return;
    // A text area keeps its selection after it loses the focus, so the place is still known when
    // the click comes from the menu.
    const { selectionStart: start, selectionEnd: end } = input;
    // Renders at once, so the text area already holds the longer text when the caret is set. With
    // a normal delayed update, the caret would be set in the old text and moved again when the new
    // value arrives.
    flushSync(() => change(template.slice(0, start) + token + template.slice(end)));
    // Brings the user back to the text. The menu is told not to return the focus to its button,
    // which would compete with this.
    input.focus();
    input.setSelectionRange(start + token.length, start + token.length);
  }
  return (
    <>
      {autosave.failure && <Failed {...autosave.failure} />}
      <Textarea
        ref={field}
        label={t('interfaceOptions.copyTemplate', 'Texte copié')}
        autosize
        minRows={4}
        value={template}
        onChange={(event) => change(event.currentTarget.value)}
      />
      <Menu position="bottom-start" middlewares={{ size: true }} returnFocus={false}>
        <Menu.Target>
          <Button variant="default" w="fit-content" rightSection={<IconChevronDown size={16} />}>
            {t('interfaceOptions.insertField', 'Insérer un champ')}
          </Button>
        </Menu.Target>
        <TemplateFieldsMenu
          consultationTypes={types.filter((type) => type.is_active !== 0)}
          onInsert={insert}
        />
      </Menu>
    </>
  );
}

/**
 * Sets how many usual codes are proposed, from 0 to 50; strict clamping keeps other numbers from
 * being typed.
 */
function TopCodesLimit({ stored }: { stored: number }) {
  const { t } = useTranslation();
  const request = useRequest();
  // An empty field schedules nothing, so the last number stays. The check is against the empty
  // string and not for a falsy value, because 0 is a valid choice and has to be saved.
  const autosave = useAutosave((value: number) => request('set-top-cns-codes-limit', { value }));
  return (
    <>
      {autosave.failure && <Failed {...autosave.failure} />}
      <NumberInput
        label={t('interfaceOptions.topCodesLimit', 'Nombre de codes habituels proposés')}
        defaultValue={stored}
        min={0}
        max={50}
        clampBehavior="strict"
        allowDecimal={false}
        allowNegative={false}
        onChange={(value) => value !== '' && autosave.schedule(Number(value))}
      />
    </>
  );
}
