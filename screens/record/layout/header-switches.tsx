/*
 * Renders one switch per entry of a fixed label table and reports each flip to the caller, which
 * owns the values.
 */
import { Switch } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { HeaderSwitches } from '#shared/records/layout/templates.ts';
import { text } from '../../data/text.ts';

/**
 * The literal types from "as const" let each name index the switch values. The order here is the
 * order on the screen.
 */
const labels = [
  ['showTabs', text('patientLayoutBuilder.templates.showTabs', 'Onglets des patients')],
  ['showAge', text('patientLayoutBuilder.templates.showAge', 'Âge')],
  ['showSex', text('patientLayoutBuilder.templates.showSex', 'Sexe')],
  ['showMatricule', text('patientLayoutBuilder.templates.showMatricule', 'Matricule')],
] as const;

/** The four switches that say what the patient header shows. */
export function HeaderSwitchFields({
  value,
  onChange,
}: {
  value: HeaderSwitches;
  /**
   * Gets only the switch that was flipped, so the caller has to merge it into the other values.
   */
  onChange(change: Partial<HeaderSwitches>): void;
}) {
  const { t } = useTranslation();
  return labels.map(([name, { key, french }]) => (
    <Switch
      key={name}
      label={t(key, french)}
      checked={value[name]}
      onChange={(event) => onChange({ [name]: event.currentTarget.checked })}
    />
  ));
}
