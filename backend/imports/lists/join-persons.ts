import type { ListPerson } from '#shared/imports/lists/person.ts';

/** Several entries about one person as one: the first that says something counts, and all telephones and addresses. */
export function joinPersons<Listed extends ListPerson>(persons: readonly [Listed, ...Listed[]]): Listed {
  const [first, ...others] = persons;
  const joined: Record<string, unknown> = { ...(first as object) };
  for (const other of others)
    for (const [key, value] of Object.entries(other)) {
      if (key === 'phones' || key === 'emails')
        joined[key] = [...new Set([...(joined[key] as string[]), ...(value as string[])])];
      // A house number alone would be joined to another street.
      else if (!joined[key] && (key !== 'houseNumber' || joined.address === other.address))
        joined[key] = value;
    }
  return joined as Listed;
}
