type Text = string | null | undefined;
type Address = Record<'address' | 'houseNumber' | 'postalCode' | 'city', Text>;

/**
 * The fields of an address whose street may say more: "12b, rue de la Gare, 4000 Esch-sur-Alzette", "Hauptstrasse 14".
 * What belongs into an empty field is put there.
 */
export function addressFields({ address, houseNumber, postalCode, city }: Partial<Address>): Address {
  if (houseNumber?.trim()) return { address, houseNumber, postalCode, city };
  const line = address?.trim() ?? '';
  const [, place = line, code, town] = /^(.*?),\s*(?:\p{L}-)?(\d{4,5})\s+(.+)$/u.exec(line) ?? [];
  const leading = /^(\d{1,3}\s?\p{L}?)(?:,\s*|\s+)(.+)$/u.exec(place);
  const trailing = /^(.+?)(?:,\s*|\s+)(\d{1,3}\s?\p{L}?)$/u.exec(place);
  return {
    address: leading?.[2] ?? trailing?.[1] ?? place,
    houseNumber: leading?.[1] ?? trailing?.[2] ?? houseNumber,
    postalCode: postalCode?.trim() || code,
    city: city?.trim() || town,
  };
}
