import { Checkbox, Select, SimpleGrid } from '@mantine/core';

export interface DataType {
  id: number;
  name: string | null;
}

/** The trimmed name of a consultation data type or fixed-data type, if it has one. */
export const typeName = (types: readonly DataType[], id: unknown): string | undefined =>
  types.find((type) => type.id === id)?.name?.trim() || undefined;

/** A type that this database lacks stays in the list under its id, so that its block can still be edited. */
export function TypeSelect({
  label,
  types,
  value,
  onChange,
}: {
  label: string;
  types: readonly DataType[];
  value: number | undefined;
  onChange(id: number): void;
}) {
  const ids = new Set([...types.map(({ id }) => id), ...(value ? [value] : [])]);
  return (
    <Select
      label={label}
      required
      data={[...ids].map((id) => ({ value: String(id), label: typeName(types, id) ?? String(id) }))}
      value={value ? String(value) : null}
      allowDeselect={false}
      onChange={(id) => id && onChange(Number(id))}
    />
  );
}

/** Several keys of a short list. They are returned in the order in which they were ticked. */
export function KeyChecks<Key extends string>({
  label,
  keys,
  labelOf,
  value,
  onChange,
}: {
  label: string;
  keys: readonly Key[];
  labelOf(key: Key): string;
  value: readonly Key[];
  onChange(keys: Key[]): void;
}) {
  return (
    <Checkbox.Group label={label} value={[...value]} onChange={(chosen) => onChange(chosen as Key[])}>
      <SimpleGrid cols={2} spacing="sm" mt="xs">
        {keys.map((key) => (
          <Checkbox key={key} value={key} label={labelOf(key)} />
        ))}
      </SimpleGrid>
    </Checkbox.Group>
  );
}
