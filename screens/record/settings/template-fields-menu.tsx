/*
 * Renders a drop-down whose items each stand for a token of a template text. Patient fields come
 * first, from a fixed table of labels. If there are consultation types, a second grid offers two
 * tokens for each of them, one per column. A click hands the token to `onInsert`; the text itself
 * is left to the caller.
 */
import { Menu, SimpleGrid } from '@mantine/core';
import { Fragment } from 'react';
import { useTranslation } from 'react-i18next';
import { consultationCategory } from '#shared/records/layout/categories.ts';
import {
  consultationToken,
  historyToken,
  type PatientField,
  patientToken,
} from '#shared/records/template-fields.ts';
import { type Text, text } from '../../data/text.ts';
import { historyCategoryLabel } from '../layout/category-label.ts';

/**
 * The `Record` type makes a new `PatientField` a compile error until it has a label here. The menu
 * follows the order of these keys, filling two columns row by row: surname and name share the
 * first row, maiden name and matricule the second.
 */
const patientFieldLabels: Record<PatientField, Text> = {
  surname: text('templateFields.surname', 'Nom'),
  name: text('templateFields.name', 'Prénom'),
  maidenName: text('templateFields.maidenName', 'Nom de naissance'),
  matricule: text('templateFields.matricule', 'Matricule'),
  birthDate: text('templateFields.birthDate', 'Date de naissance'),
  currentDate: text('templateFields.currentDate', 'Date du jour'),
  street: text('templateFields.street', 'Numéro et rue'),
  city: text('templateFields.city', 'Code postal et localité'),
  phone: text('templateFields.phone', 'Téléphone'),
  email: text('templateFields.email', 'E-mail'),
};

/** The drop-down of a `Menu` from which a field is inserted into a template text. */
export function TemplateFieldsMenu({
  consultationTypes,
  onInsert,
}: {
  consultationTypes: readonly { id: number; name: string }[];
  onInsert(token: string): void;
}) {
  const { t } = useTranslation();
  // The token is also the React key, so two items side by side in one list must not share a token.
  const entry = (token: string, label: string) => (
    <Menu.Item key={token} title={token} onClick={() => onInsert(token)}>
      {label}
    </Menu.Item>
  );
  return (
    <Menu.Dropdown mah="70vh" style={{ overflowY: 'auto' }}>
      <SimpleGrid cols={2} spacing={0}>
        {Object.entries(patientFieldLabels).map(([field, { key, french }]) =>
          entry(patientToken(field as PatientField), t(key, french)),
        )}
      </SimpleGrid>
      {consultationTypes.length > 0 && (
        <>
          <Menu.Divider />
          <SimpleGrid cols={2} spacing={0}>
            <Menu.Label>{t('templateFields.consultationCurrent', 'Consultation en cours')}</Menu.Label>
            <Menu.Label>{t('templateFields.consultationHistory', 'Historique avec dates')}</Menu.Label>
            {consultationTypes.map(({ id }) => {
              // One label serves both cells of a row, and the column heading tells them apart. The
              // two items must stay in this order: the grid fills from left to right, so swapping
              // them would put history tokens under the current consultation.
              const label = historyCategoryLabel(consultationCategory(id), consultationTypes, t);
              return (
                <Fragment key={id}>
                  {entry(consultationToken(id), label)}
                  {entry(historyToken(id), label)}
                </Fragment>
              );
            })}
          </SimpleGrid>
        </>
      )}
    </Menu.Dropdown>
  );
}
