import classes from './patient-name.module.css';

interface Props {
  surname: string | null | undefined;
  /** Begins with the surname, as `fullName` writes it. */
  fullName: string;
}

/** A patient's name in a table or list, with the surname in bold. */
export function PatientName({ surname, fullName }: Props) {
  const length = surname?.length ?? 0;
  return (
    <span className={classes.name}>
      {/* Its beginning stays in any case. */}
      <b style={{ minWidth: `${Math.min(length / 3, 4)}em` }}>{surname}</b>
      <span>{fullName.slice(length)}</span>
    </span>
  );
}
