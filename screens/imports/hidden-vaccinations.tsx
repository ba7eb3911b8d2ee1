/*
 * Warns that imported vaccinations have no block in the patient page layout, and links to the
 * place where one can be added. It compares the types of fixed data with the blocks of the layout.
 */
import { Alert, Anchor } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { fold } from '#shared/text.ts';
import { useAnswer } from '../data/operations.ts';
import { useRecordSettings } from '../record/layout/record-layout.ts';

/** Says so if vaccinations were imported that the record page has no block for. */
export function HiddenVaccinations() {
  const { t } = useTranslation();
  const settings = useRecordSettings().data;
  const types = useAnswer('get-fixed-data-types', {}).data;
  // The type is recognised by its name, the first one that contains "vaccin" once folded.
  const vaccinations = types?.find(({ name }) => fold(name).includes('vaccin'));
  const isShown = settings?.layout.columns.some(({ items }) =>
    items.some(({ component, type }) => component === 'fixedData' && type === vaccinations?.id),
  );
  // Stays silent until both answers are there, so the warning does not flash up while they load.
  if (!settings || !vaccinations || isShown) return null;
  return (
    <Alert color="yellow">
      {t(
        'imports.hiddenVaccinations',
        'La page du patient n’a pas de bloc « {{name}} » : ce qui a été importé là ne se voit pas encore.',
        { name: vaccinations.name.trim() },
      )}{' '}
      <Anchor component={Link} to="/settings/patient-layout/layout" underline="always">
        {t('imports.addBlock', 'Ajouter le bloc')}
      </Anchor>
    </Alert>
  );
}
