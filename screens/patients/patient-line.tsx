import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import classes from './patient-line.module.css';

type Text = string | null | undefined;

/** As much of a card as tells one person from another. */
export interface NamedCard {
  surname: Text;
  maiden_name: Text;
  name: Text;
  matricule: string | number;
  no_matricule?: number | null;
  birth_date: Text;
  phone?: Text;
  city?: Text;
}

/** Somebody in a list: the name, then what tells him from his namesakes. */
export function PatientLine({ card, from }: { card: NamedCard; from?: string }) {
  const { t } = useTranslation();
  return (
    <span className={classes.line}>
      <span className={classes.name}>
        <b>{card.surname}</b> {joined(' ', card.maiden_name, card.name)}
      </span>
      <span className={classes.detail}>{numberOf(card)}</span>
      <span className={classes.detail}>{card.phone?.split(/[,;/]/)[0]}</span>
      <span className={classes.detail}>
        {from ? t('patients.atColleague', 'chez {{doctor}}', { doctor: from }) : card.city}
      </span>
    </span>
  );
}

/** The national number, which begins with the birth date; the date alone for those who have none. */
export const numberOf = (card: Pick<NamedCard, 'matricule' | 'no_matricule' | 'birth_date'>): string =>
  card.no_matricule ? printedDay(card.birth_date) : formatMatricule(card.matricule);
