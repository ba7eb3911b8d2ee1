import { canonicalEmail } from './emails.ts';
import { PHONE_GROUP_MAX, phoneKey } from './patients.ts';
import type { DoctenaPerson } from './persons.ts';

/** The persons of an export by their telephones and addresses. */
export class PersonIndex {
  readonly #byContact = new Map<string, DoctenaPerson[]>();

  constructor(persons: readonly DoctenaPerson[]) {
    for (const person of persons)
      for (const key of keysOf(person)) {
        const known = this.#byContact.get(key);
        if (known) known.push(person);
        else this.#byContact.set(key, [person]);
      }
  }

  withPhone = (key: string): readonly DoctenaPerson[] => this.#byContact.get(key) ?? [];
  withEmail = (email: string): readonly DoctenaPerson[] =>
    this.#byContact.get(canonicalEmail(email) ?? '') ?? [];

  /** The others who share a telephone or an address with a person. */
  sharersOf(person: DoctenaPerson): DoctenaPerson[] {
    const sharers = keysOf(person).flatMap((key) => this.#byContact.get(key) ?? []);
    return [...new Set(sharers)].filter((other) => other !== person);
  }

  /** The same without those who only have a number or an address of many people in common with him. */
  relatedTo(person: DoctenaPerson): DoctenaPerson[] {
    const groups = keysOf(person).map((key) => this.#byContact.get(key) ?? []);
    const close = groups.filter((group) => group.length <= PHONE_GROUP_MAX).flat();
    return [...new Set(close)].filter((other) => other !== person);
  }
}

const keysOf = ({ phones, emails }: DoctenaPerson): string[] => [
  ...new Set(
    [...phones.map(phoneKey), ...emails.map((email) => canonicalEmail(email) ?? '')].filter(Boolean),
  ),
];
