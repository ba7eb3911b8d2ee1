import { Button, Group, Menu } from '@mantine/core';
import { IconChevronDown } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import { generateStayLines } from '#shared/billing/hospital-stay.ts';
import type { InvoiceStepState } from '#shared/billing/invoice-steps.ts';
import { changeLine, type Pricing } from '#shared/billing/pricing.ts';
import { type AnswerOf, useAction } from '../../ui/data.ts';
import type { ChangeLines } from './act-lines.ts';
import { HospitalStayModal } from './hospital-stay-modal.tsx';
import { MemoireDetailsModal } from './memoire-details-modal.tsx';
import type { Shortcuts } from './reference-data.ts';
import classes from './steps.module.css';
import { TemplatesMenu } from './templates-menu.tsx';

interface Props {
  state: InvoiceStepState;
  setState(state: InvoiceStepState): void;
  pricing: Pricing;
  change: ChangeLines;
  shortcuts: Shortcuts;
  settings: AnswerOf<'get-billing-settings'>;
  /** Puts the acts of a fast text in the place of all lines. */
  replaceAll(text: string): void;
  /** Gives the cursor back to the lines. */
  goToLines(): void;
}

/** Above the lines: what is billed often, at one click, and what is needed now and then, in a menu. */
export function EntryActions(props: Props) {
  const { state, setState, pricing, change, shortcuts, settings, replaceAll, goToLines } = props;
  const { t } = useTranslation();
  const [open, setOpen] = useState<'stay' | 'details' | null>(null);
  const changeSettings = useAction('change-billing-settings');
  const close = () => {
    setOpen(null);
    goToLines();
  };
  const setFirstClass = (flag: 'is66Percent' | 'isPlus66Percent') =>
    change((lines) => {
      const isSet = lines.some((line) => line[flag]);
      return lines.map((line) => changeLine(line, { [flag]: !isSet }, pricing));
    });
  const hasDetails =
    !!state.customInvoiceNumber || Object.values(state.medicalDetails ?? {}).some((detail) => detail);

  return (
    <div className={classes.actions}>
      <Group gap="xs" className={classes.usual}>
        {shortcuts.usual.map((text) => (
          <Button key={text} variant="default" size="compact-sm" onClick={() => replaceAll(text)}>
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
      <Menu position="bottom-end">
        <Menu.Target>
          <Button variant="subtle" size="compact-sm" rightSection={<IconChevronDown size={14} />}>
            {t('invoiceStep1.more', 'Plus')}
          </Button>
        </Menu.Target>
        <Menu.Dropdown>
          <Menu.Item onClick={() => setOpen('details')}>
            {t('invoiceStep1.medicalDetails.open', 'Détails du mémoire')}
          </Menu.Item>
          <Menu.Item onClick={() => setOpen('stay')}>
            {t('hospitalizationModal.title', 'Séjour à l’hôpital')}
          </Menu.Item>
          <Menu.Divider />
          <Menu.Item onClick={() => setFirstClass('is66Percent')}>
            {t('invoiceStep1.firstClass', '1re classe : 66 % du tarif')}
          </Menu.Item>
          <Menu.Item onClick={() => setFirstClass('isPlus66Percent')}>
            {t('invoiceStep1.firstClassPlus', '1re classe : tarif + 66 %')}
          </Menu.Item>
          <Menu.Divider />
          <Menu.Item onClick={() => changeSettings.mutate({ showCodeDetails: !settings.showCodeDetails })}>
            {settings.showCodeDetails
              ? t('invoiceStep1.fewerColumns', 'Masquer dent, heure, séance et lieu')
              : t('invoiceStep1.moreColumns', 'Afficher dent, heure, séance et lieu')}
          </Menu.Item>
        </Menu.Dropdown>
      </Menu>
      <MemoireDetailsModal opened={open === 'details'} onClose={close} {...{ state, setState }} />
      <HospitalStayModal
        opened={open === 'stay'}
        onClose={close}
        codes={pricing.codes}
        onConfirm={(stay) =>
          change((lines) => [
            ...lines.filter((line: CnsCodeLine) => line.code.trim()),
            ...generateStayLines(stay, pricing),
          ])
        }
      />
    </div>
  );
}
