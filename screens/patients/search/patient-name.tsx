interface Props {
  surname: string | null | undefined;
  /** Begins with the surname, as `fullName` writes it. */
  fullName: string;
}

/** A patient's name in a table or list, with the surname in bold. */
export function PatientName({ surname, fullName }: Props) {
  return (
    <>
      <b>{surname}</b>
      {fullName.slice(surname?.length)}
    </>
  );
}
