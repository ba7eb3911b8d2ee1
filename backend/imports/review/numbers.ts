import { isCheckedRealMatricule, normalizeMatricule } from '#shared/patients/matricule.ts';

/** Where nobody knows the birth date, a number begins with these digits in place of it. */
const WITHOUT_BIRTH_DATE = '99999999';

/** Makes up numbers for people without one: the birth date and the first counter that nobody at any doctor has. */
export class NumberPool {
  readonly #taken = new Set<string>();
  readonly #next = new Map<string, number>();

  take(matricule: unknown): void {
    this.#taken.add(normalizeMatricule(matricule));
  }

  make(birthDate: string | null): string {
    const day = birthDate?.replaceAll('-', '') ?? WITHOUT_BIRTH_DATE;
    for (let counter = this.#next.get(day) ?? 0; ; counter++) {
      const matricule = day + String(counter).padStart(5, '0');
      if (this.#taken.has(matricule) || isCheckedRealMatricule(matricule)) continue;
      this.#next.set(day, counter + 1);
      this.#taken.add(matricule);
      return matricule;
    }
  }
}
