import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { fullName } from '#shared/documents/people.ts';
import { isPlaceholder, shownMatricule } from '#shared/patients/matricule.ts';
import type { FoundPatient, NamedCard } from './find.ts';
import classes from './patient-line.module.css';
import { PatientName } from './patient-name.tsx';

/** A patient in a list: the name, then what distinguishes namesakes. */
export function PatientLine({ card, patientId, from }: FoundPatient) {
  const { t } = useTranslation();
  return (
    <span className={classes.place}>
      <span className={classes.line}>
        <span className={classes.name}>
          <PatientName surname={card.surname} fullName={fullName(card)} firstName={card.name} />
        </span>
        <span className={classes.detail}>{numberOf(card)}</span>
        <span className={classes.detail}>{card.phone?.split(/[,;/]/)[0]}</span>
        <span className={classes.detail}>
          {patientId === null && from
            ? t('patients.atColleague', 'chez {{doctor}}', { doctor: from.doctorName })
            : card.city}
        </span>
      </span>
    </span>
  );
}

/** The national number, which begins with the birth date; the date alone for those who have none. */
export function numberOf(card: Pick<NamedCard, 'matricule' | 'no_matricule' | 'birth_date'>): string {
  // Some national numbers tell no day of birth, and count as none.
  const isDateAlone = isPlaceholder(card.matricule) || (card.no_matricule && card.birth_date);
  return isDateAlone ? printedDay(card.birth_date) : shownMatricule(card.matricule);
}
