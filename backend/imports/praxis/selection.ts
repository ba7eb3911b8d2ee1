import { withoutInvoicesOf } from '#shared/imports/praxis-choices.ts';
import type { Database } from '../../core/database.ts';
import { type Activity, oncePerChoices, Selection } from '../selection.ts';
import type { ImportChoices, SourcePerson } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';

/**
 * What a run takes: the chosen physicians' patients, what they have written for anybody, the patients without a physician, or
 * their invoices for colleagues' patients. The later ones complete what the first leaves out.
 */
export const scopes = ['patients', 'written', 'withoutPhysician', 'colleaguesInvoices'] as const;

interface Person {
  row: StagedRow;
  activity: readonly Activity[];
}

export const selectionOf = oncePerChoices((db, choices) => new PraxisSelection(db, choices));

/** Decides who comes, and which of his records. */
class PraxisSelection {
  readonly #byPhysician: Selection<Person>;
  readonly #ofAll: Selection<Person>;
  readonly #choices: ImportChoices;
  readonly #scope: (typeof scopes)[number];

  constructor(db: Database, choices: ImportChoices) {
    const physicians = new Set(
      db.all<{ id: string }>`SELECT DISTINCT REFDOC AS id FROM own_Patients`.map(({ id }) => id),
    );
    const select = (changes: Partial<ImportChoices>) =>
      new Selection<Person>(
        { ...choices, own: { foreignRecords: true }, ...changes },
        (physician) => physicians.has(physician),
        ({ row }, mapOwner) => (row.REFDOC ? mapOwner(row.REFDOC) : null),
      );
    this.#choices = choices;
    this.#byPhysician = select({});
    this.#ofAll = select({ ownerIds: [] });
    // A whole practice leaves nothing to complete.
    this.#scope = scopes.find((scope) => !choices.practice && scope === choices.own.scope) ?? 'patients';
  }

  shareOf({ row, activity }: Person): ReturnType<Selection<Person>['shareOf']> {
    const isTaken = (one: Activity) => one.kind !== 'invoice' || this.#takesIssuer(one.owner);
    const invoices = activity.filter((one) => one.kind === 'invoice' && isTaken(one));
    const taken = activity.filter(isTaken);
    // As somebody else's patient: only what the chosen physicians have written.
    const asForeign = { ...row, REFDOC: null };
    switch (this.#scope) {
      case 'withoutPhysician': {
        const ofChosen = taken.filter((one) => one.kind !== 'invoice' || this.#isChosen(one.owner));
        return row.REFDOC ? null : this.#ofAll.shareOf({ row, activity: ofChosen });
      }
      case 'written':
        return this.#byPhysician.shareOf({ row: asForeign, activity: taken });
      case 'colleaguesInvoices':
        return row.REFDOC && this.#isChosen(row.REFDOC)
          ? null
          : this.#byPhysician.shareOf({ row: asForeign, activity: invoices });
      case 'patients': {
        const share = this.#byPhysician.shareOf({ row, activity: taken });
        return share && !share.isOwn ? this.#byPhysician.shareOf({ row, activity: invoices }) : share;
      }
    }
  }

  takesRecord(author: string | null, { isOwn }: SourcePerson): boolean {
    if (this.#scope === 'withoutPhysician') return true;
    if (this.#scope === 'colleaguesInvoices' || (this.#scope === 'patients' && !isOwn)) return false;
    return this.#byPhysician.takes(author, isOwn);
  }

  takesInvoice(issuer: string | null, { isOwn }: SourcePerson): boolean {
    const isWanted =
      this.#scope === 'withoutPhysician' ? this.#isChosen(issuer) : this.#byPhysician.takes(issuer, isOwn);
    return isWanted && this.#takesIssuer(issuer);
  }

  #takesIssuer = (issuer: string | null): boolean =>
    !issuer || this.#choices.own[withoutInvoicesOf(issuer)] !== true;

  #isChosen = (physician: string | null): boolean =>
    !this.#choices.ownerIds.length || (!!physician && this.#choices.ownerIds.includes(physician));
}
