/*
 * Shows the patient's card as labelled lines with a copy button each, followed by the payer
 * organisations and the family. The layout item chooses the fields, and fieldValues turns each one
 * into a list of texts, which are trimmed and drawn by Rows. The card, the payers and the
 * relations are separate reads: only the card holds back the block, while the other two appear
 * when they arrive or report their own failure with a retry.
 */
import { ActionIcon, Anchor, Badge, CopyButton, Skeleton } from '@mantine/core';
import { IconCheck, IconCopy } from '@tabler/icons-react';
import type { TFunction } from 'i18next';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { fullName, joined } from '#shared/documents/people.ts';
import { trustOfNumber } from '#shared/patients/card.ts';
import { additionalInsuranceLabel } from '#shared/patients/insurance.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { PATIENT_INFO_FIELDS, type PatientInfoField } from '#shared/records/layout/vocabulary.ts';
import { useAnswer } from '../../data/operations.ts';
import { type Patient, useOpenPatient, usePatient } from '../../patients/current-patient.ts';
import { relationName } from '../../patients/form/relation-names.ts';
import type { BlockProps } from '../extension-points.ts';
import { Block } from './block.tsx';
import classes from './patient-info-block.module.css';
import { patientInfoLabels } from './patient-info-labels.ts';
import { ReadFailure } from './read-failure.tsx';

/** The patient's identity and contact lines, payer organisations and family. Every line can be copied. */
export function PatientInfoBlock({ patientId, item }: BlockProps) {
  const { t } = useTranslation();
  const patient = usePatient(patientId).data;
  const payers = useAnswer('get-patient-payer-organizations', { id: patientId });
  // The payers are requested above this return, so their read doesn't wait for the card and the
  // hooks keep their order.
  if (!patient) return <Skeleton h={120} />;
  const payersTitle = t('payerOrganizations.title', 'Organismes payeurs');
  return (
    <Block title={t('patientInfo.title', 'Coordonnées')}>
      <dl className={classes.facts}>
        {[...new Set(item.fields?.length ? item.fields : PATIENT_INFO_FIELDS)].map((field) => {
          // Blank values are dropped here, so the functions in fieldValues may return null or
          // spaces. A field left with no value loses its heading too.
          const values = fieldValues[field](patient, t).flatMap((value) => value?.trim() || []);
          const label = patientInfoLabels[field];
          return (
            values.length > 0 && (
              <div key={field}>
                <dt>{t(label.key, label.french)}</dt>
                <Rows values={values} areMails={field === 'email'} />
              </div>
            )
          );
        })}
        {payers.data?.map((payer) => (
          <div key={payer.id}>
            <dt>{payersTitle}</dt>
            <Rows values={[payer.name.trim(), ...phoneNumbers(payer.phone)].filter(Boolean)} />
            <Rows values={mailAddresses(payer.email)} areMails />
          </div>
        ))}
      </dl>
      {payers.error && <ReadFailure part={payersTitle} retry={payers.refetch} />}
      <Family patientId={patientId} />
    </Block>
  );
}

type Stored = string | null | undefined;

/**
 * A list that holds just "352" or "+352" counts as no number at all. Otherwise commas and
 * semicolons separate: "12 34; 56 78" gives "12 34" and "56 78", with the inner spaces kept.
 */
const phoneNumbers = (list: Stored): string[] =>
  /^\+?352$/.test(list?.trim() ?? '') ? [] : (list ?? '').split(/[,;]/).flatMap((part) => part.trim() || []);
/**
 * Here spaces separate as well, since a mail address has none, whereas a phone number may.
 */
const mailAddresses = (list: Stored): string[] => (list ?? '').split(/[\s,;]+/).filter(Boolean);

/**
 * Being a full Record, it won't compile if a field is added to PatientInfoField without a way to
 * read it.
 */
const fieldValues: Record<PatientInfoField, (patient: Patient, t: TFunction) => Stored[]> = {
  fullName: (card) => [fullName(card)],
  // The house number is used only with a street: for a blank address, the empty text is passed on
  // in its place.
  address: ({ address, house_number, postal_code, city, country }) => [
    joined(', ', address?.trim() && house_number, address, joined(' ', postal_code, city), country),
  ],
  phone: ({ phone }) => phoneNumbers(phone),
  additionalPhone: ({ additional_phone }) => phoneNumbers(additional_phone),
  email: ({ email }) => mailAddresses(email),
  // The additional insurance goes through its label, with the translated "Autre" at hand for that
  // label.
  insurance: ({ insurance, additional_insurance }, t) => {
    const other = t('addOrUpdatePatient.additionalInsuranceOther', 'Autre');
    return [joined(' + ', insurance, additionalInsuranceLabel(additional_insurance, other))];
  },
  // A generated number would be taken for a real one.
  matricule: (card) => [trustOfNumber(card) ? joined('', card.matricule) : null],
  // A date that printedDay gives no text for is shown as it is stored, not left out.
  birthDate: ({ birth_date }) => [printedDay(birth_date) || birth_date],
  // "M" and "male" give Masculin, "f" and "Female" give Féminin, in any case and with spaces
  // around them. Anything else is shown as stored, and an empty value drops the line.
  sex: ({ sex }, t) => {
    if (/^m(ale)?$/i.test(sex?.trim() ?? '')) return [t('patientInfo.sex.male', 'Masculin')];
    return [/^f(emale)?$/i.test(sex?.trim() ?? '') ? t('patientInfo.sex.female', 'Féminin') : sex];
  },
};

/**
 * A failed read is reported, while a pending read and an empty list both draw nothing.
 */
function Family({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const openPatient = useOpenPatient();
  const relations = useAnswer('get-patient-relations', { id: patientId });
  const title = t('patientRelations.sectionTitle', 'Famille et proches');
  if (relations.error) return <ReadFailure part={title} retry={relations.refetch} />;
  if (!relations.data?.length) return null;
  return (
    <dl className={classes.facts}>
      <div>
        <dt>{title}</dt>
        {relations.data.map(({ relatedPatientId, ...relative }) => {
          const name = fullName(relative);
          // A relative flagged noMatricule shows no number, even if one is stored.
          const number = relative.noMatricule ? null : relative.matricule;
          // A relative with a patient id reads as the name and the number in brackets, and opens
          // that record on a click. Others show the name and the e-mail as plain text. The same
          // line is what gets copied.
          const line = relatedPatientId
            ? joined(' ', name, number && `(${formatMatricule(number)})`)
            : joined(' — ', name, relative.email);
          return (
            <CopyableRow key={relative.id} copyValue={line}>
              <Badge color="gray" mr="xs">
                {relationName(t, relative.relationType)}
              </Badge>
              {relatedPatientId ? (
                <Anchor
                  component="button"
                  type="button"
                  ta="left"
                  onClick={() => openPatient(relatedPatientId)}
                >
                  {line}
                </Anchor>
              ) : (
                line
              )}
            </CopyableRow>
          );
        })}
      </div>
    </dl>
  );
}

/**
 * The index serves as key because a card may hold the same number twice, and equal keys would
 * clash.
 */
function Rows({ values, areMails }: { values: string[]; areMails?: boolean }) {
  return values.map((value, index) => (
    <CopyableRow key={index} copyValue={value}>
      {areMails ? <Anchor href={`mailto:${value}`}>{value}</Anchor> : value}
    </CopyableRow>
  ));
}

/**
 * What is copied is given apart from what is drawn, as the children may be a link or carry a
 * badge. The check mark gives way to the copy icon after 1500 ms.
 */
function CopyableRow({ copyValue, children }: { copyValue: string; children: ReactNode }) {
  const { t } = useTranslation();
  return (
    <dd>
      <CopyButton value={copyValue} timeout={1500}>
        {({ copied, copy }) => {
          const title = copied ? t('patientCopy.copied', 'Copié') : t('commonButtons.copy', 'Copier');
          return (
            <ActionIcon size="xs" aria-label={title} title={title} onClick={copy}>
              {copied ? <IconCheck size={14} /> : <IconCopy size={14} />}
            </ActionIcon>
          );
        }}
      </CopyButton>
      <span>{children}</span>
    </dd>
  );
}
