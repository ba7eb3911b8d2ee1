/*
 * Changes the acts of an invoice entry from outside their table, and opens the dialogs for its
 * details and for a hospital stay. The lines, the state and the settings belong to the caller;
 * only the open dialog is remembered here. Frequent acts and templates replace all lines, while
 * estimates and hospital stays are added to the filled ones. Most actions end by returning the
 * focus to the lines, so that typing can go on.
 */
import { Button, Group, Menu } from '@mantine/core';
import { IconCheck, IconChevronDown } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type CnsCodeLine, isFilled } from '#shared/billing/act-line.ts';
import { generateStayLines } from '#shared/billing/hospital-stay.ts';
import type { InvoiceStepState } from '#shared/billing/invoices/invoice-steps.ts';
import { changeLine, type Pricing } from '#shared/billing/pricing.ts';
import { cents } from '#shared/money.ts';
import { type AnswerOf, useAction } from '../../data/operations.ts';
import { EstimateButtons } from '../estimates/estimate-buttons.tsx';
import type { ChangeLines } from './acts/act-lines.ts';
import type { Shortcuts } from './acts/reference-data.ts';
import { TemplatesMenu } from './acts/templates-menu.tsx';
import { HospitalStayModal } from './details/hospital-stay-modal.tsx';
import { MemoireDetailsModal } from './details/memoire-details-modal.tsx';
import classes from './steps.module.css';

interface Props {
  state: InvoiceStepState;
  setState(state: InvoiceStepState): void;
  acts: readonly CnsCodeLine[];
  /** The day of new acts. */
  day: string;
  pricing: Pricing;
  /**
   * Takes a function from the current lines to the new ones. Build on its argument rather than on
   * acts, which are those of the last render.
   */
  change: ChangeLines;
  shortcuts: Shortcuts;
  settings: AnswerOf<'get-billing-settings'>;
  /** Replaces all lines by the acts of a fast text. */
  replaceAll(text: string): void;
  /** Returns the focus to the lines. */
  goToLines(): void;
  onOldClassic(): void;
  /** Missing for a colleague's patient, whose estimates have no page here. */
  onEstimate?(): void;
}

/** The toolbar above the lines: frequent acts as buttons, rarer actions in a menu. */
export function EntryActions(props: Props) {
  const { state, setState, acts, day, pricing, change, shortcuts, settings, replaceAll, goToLines } = props;
  const { t } = useTranslation();
  // One value for both dialogs, so they can't be open together.
  const [open, setOpen] = useState<'stay' | 'details' | null>(null);
  const changeSettings = useAction('change-billing-settings');
  // Serves both dialogs. The stay form confirms before it closes, so its acts are added before the
  // focus returns.
  const close = () => {
    setOpen(null);
    goToLines();
  };
  // A menu item that sets or clears one first-class flag on the whole invoice.
  const firstClassItem = (flag: 'is66Percent' | 'isPlus66Percent', label: string) => {
    // Lines without a price, such as a blank one, don't count: they would keep the check mark from
    // appearing.
    const priced = acts.filter(({ tarif }) => cents(tarif));
    // The length is tested because every() is true for an empty list, which would show a check
    // mark without any act. If one of two priced lines has the flag, the item counts as not set:
    // the first click sets both, the next clears both.
    const isSet = priced.length > 0 && priced.every((line) => line[flag]);
    return (
      <Menu.Item
        disabled={!priced.length}
        rightSection={isSet && <IconCheck size={14} />}
        onClick={() => {
          // All lines get the same value, whatever each had before, and changeLine receives the
          // pricing along with the flag.
          change((lines) => lines.map((line) => changeLine(line, { [flag]: !isSet }, pricing)));
          goToLines();
        }}
      >
        {label}
      </Menu.Item>
    );
  };
  // Details that exist but are all blank don't count, so the button disappears again once the user
  // has emptied them.
  const hasDetails =
    !!state.customInvoiceNumber || Object.values(state.medicalDetails ?? {}).some((detail) => detail);

  // A patient must be chosen before this is rendered, as the estimates take the patient's number
  // without a check. Removing all acts is a replacement by an empty text. The acts of a stay go
  // after the filled lines, and blank ones are dropped.
  return (
    <div className={classes.actions}>
      <Group gap="xs" className={classes.frequent}>
        <EstimateButtons
          patientId={state.patientId!}
          day={day}
          onChoose={({ codesCNS }) => {
            // Lines that the estimate brings itself are taken out first, by uuid, so choosing it
            // twice doesn't double its acts. With the lines A, blank and B, an estimate of B and C
            // gives A, B and C.
            change((lines) => [
              ...lines.filter((line) => isFilled(line) && !codesCNS.some(({ uuid }) => uuid === line.uuid)),
              ...codesCNS,
            ]);
            goToLines();
          }}
        />
        {shortcuts.frequent.map((text) => (
          <Button
            key={text}
            data-demo={`act ${text}`}
            variant="default"
            size="compact-sm"
            onClick={() => replaceAll(text)}
          >
            {text}
          </Button>
        ))}
      </Group>
      {hasDetails && (
        <Button variant="light" size="compact-sm" onClick={() => setOpen('details')}>
          {state.customInvoiceNumber
            ? t('invoiceStep1.customNumber', 'N° {{number}}', { number: state.customInvoiceNumber })
            : t('invoiceStep1.medicalDetails.open', 'Détails du mémoire')}
        </Button>
      )}
      <TemplatesMenu templates={shortcuts.templates} onChoose={replaceAll} />
      {/* Whatever is chosen, the typing goes on in the lines. */}
      <Menu position="bottom-end" returnFocus={false}>
        <Menu.Target>
          <Button variant="subtle" size="compact-sm" rightSection={<IconChevronDown size={14} />}>
            {t('invoiceStep1.more', 'Plus')}
          </Button>
        </Menu.Target>
        <Menu.Dropdown>
          <Menu.Item onClick={() => setOpen('details')}>
            {t('invoiceStep1.medicalDetails.open', 'Détails du mémoire')}
          </Menu.Item>
          <Menu.Item
            rightSection={state.complementInformation && <IconCheck size={14} />}
            onClick={() => {
              // Concerns the invoice and not a line, so it goes into the state and leaves the acts
              // alone.
              setState({ ...state, complementInformation: !state.complementInformation });
              goToLines();
            }}
          >
            {t('invoiceStep1.medicalDetails.defineComplementInfoWithCode009', 'Complément d’information 009')}
          </Menu.Item>
          <Menu.Item onClick={() => setOpen('stay')}>
            {t('hospitalizationModal.title', 'Séjour à l’hôpital')}
          </Menu.Item>
          <Menu.Divider />
          {firstClassItem('is66Percent', t('invoiceStep1.firstClass', '1re classe : 66 % du tarif'))}
          {firstClassItem('isPlus66Percent', t('invoiceStep1.firstClassPlus', '1re classe : tarif + 66 %'))}
          <Menu.Divider />
          <Menu.Item
            onClick={() => {
              // The choice is saved as a billing setting, not kept here: the wording of the item
              // follows the settings that the caller passes in.
              changeSettings.mutate({ showCodeDetails: !settings.showCodeDetails });
              // The focus returns without waiting for the setting to be saved.
              goToLines();
            }}
          >
            {settings.showCodeDetails
              ? t('invoiceStep1.fewerColumns', 'Masquer dent, heure, séance et lieu')
              : t('invoiceStep1.moreColumns', 'Afficher dent, heure, séance et lieu')}
          </Menu.Item>
          {props.onEstimate && (
            <Menu.Item disabled={!acts.length} onClick={props.onEstimate}>
              {t('invoiceDevisPage.create', 'Établir un devis dentaire')}
            </Menu.Item>
          )}
          <Menu.Item disabled={!acts.length} onClick={props.onOldClassic}>
            {t('invoiceStep1.oldClassic', 'Facturer sur l’ancien modèle')}
          </Menu.Item>
          <Menu.Item color="red" disabled={!acts.length} onClick={() => replaceAll('')}>
            {t('invoiceStep1.removeAll', 'Retirer tous les actes')}
          </Menu.Item>
        </Menu.Dropdown>
      </Menu>
      <MemoireDetailsModal opened={open === 'details'} onClose={close} {...{ state, setState }} />
      <HospitalStayModal
        opened={open === 'stay'}
        onClose={close}
        codes={pricing.codes}
        onConfirm={(stay) =>
          change((lines) => [...lines.filter(isFilled), ...generateStayLines(stay, pricing)])
        }
      />
    </div>
  );
}
