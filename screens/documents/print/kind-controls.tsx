/*
 * Offers the print choice that belongs to a kind of document: which copies to print, or where the
 * page sits on the sheet. `KindControl` picks the control from a table. The control holds no
 * state: it shows `choices` and reports a change through `onChange`.
 */
import { Checkbox, Radio, Stack } from '@mantine/core';
import type { ComponentType } from 'react';
import { useTranslation } from 'react-i18next';
import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import {
  type CopyNumber,
  defaultCertificateCopies,
  type PrintChoices,
} from '#shared/documents/pages/context.ts';

interface Props {
  choices: PrintChoices;
  onChange(choices: PrintChoices): void;
}

/**
 * A kind that isn't listed here has no print choice, and `KindControl` then renders nothing.
 */
const controls: Partial<Record<DocumentKind, ComponentType<Props>>> = {
  certTravail: Copies,
  certFamiliales: Copies,
  certMaternite: Copies,
  certScolaire: Placement,
};

/** The print choice that a kind offers, if any. */
export function KindControl({ kind, ...props }: Props & { kind: DocumentKind }) {
  const Control = controls[kind];
  return Control && <Control {...props} />;
}

/**
 * Until something is chosen, all default copies are ticked. The checkbox group works with strings,
 * so 1 goes in as `'1'` and comes back through `Number`.
 */
function Copies({ choices: { copies = defaultCertificateCopies }, onChange }: Props) {
  const { t } = useTranslation();
  return (
    <Checkbox.Group
      label={t('recordForms.copies', 'Volets')}
      value={copies.map(String)}
      // The last one stays: there must be something to print.
      onChange={(chosen) => chosen.length && onChange({ copies: chosen.map(Number) as CopyNumber[] })}
    >
      <Stack gap="xs" mt={4}>
        {defaultCertificateCopies.map((number) => (
          <Checkbox
            key={number}
            value={String(number)}
            label={t('recordForms.copy', 'Volet {{number}}', { number })}
          />
        ))}
      </Stack>
    </Checkbox.Group>
  );
}

/**
 * Like `Copies`, it reports an object with its own member alone, which replaces the former
 * choices. That loses nothing as long as a kind has one control.
 */
function Placement({ choices: { placement = 'default' }, onChange }: Props) {
  const { t } = useTranslation();
  return (
    <Radio.Group
      label={t('recordForms.placement', 'Position sur la feuille')}
      value={placement}
      onChange={(chosen) => onChange({ placement: chosen as PrintChoices['placement'] })}
    >
      <Stack gap="xs" mt={4}>
        <Radio value="default" label={t('recordForms.placementDefault', 'Normale')} />
        <Radio value="center" label={t('recordForms.placementCenter', 'Centrée')} />
        <Radio value="sideways" label={t('recordForms.placementSideways', 'Couchée')} />
      </Stack>
    </Radio.Group>
  );
}
