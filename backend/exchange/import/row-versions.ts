import { getMachineHash } from '../../core/data/installation.ts';
import { type Database, sql } from '../../core/database.ts';
import { hasForgottenPackage } from '../log.ts';
import type { ExchangeManifest } from '../manifest.ts';
import type { RowOrigin } from '../received-rows.ts';

/** Many rows don't say when they changed: then it counts who had seen which version when a package was made. */
export class RowVersions {
  /** This database was restored since it sent what comes back now, so even what never changed is news. */
  readonly isBehind: boolean;
  /** The last export from here that the sender took in. */
  readonly lastExportThere: number;
  /** The package was made here, so all that it says was known here. */
  readonly #isOwnPast: boolean;

  constructor(
    db: Database,
    readonly manifest: ExchangeManifest,
    providerCode: string | null,
  ) {
    const { packageId, received } = manifest;
    const exportOf = (ids: string[]) =>
      db.value<number | null>`SELECT max(id) FROM exchange_log
        WHERE direction = 'export' AND package_id IN ${sql.list(ids)}` ?? null;
    this.#isOwnPast = exportOf([packageId]) !== null;
    this.isBehind = hasForgottenPackage(db, received, {
      doctorCode: providerCode,
      machineHash: getMachineHash(),
    });
    this.lastExportThere = this.isBehind
      ? Number.POSITIVE_INFINITY
      : (exportOf(received.map((each) => each.packageId)) ?? 0);
  }

  /** From which export the package's version of a row is known. */
  originOf({ received }: { received?: RowOrigin }): RowOrigin {
    const { doctor, exportedAt } = this.manifest;
    return received ?? { doctorCode: doctor.code, exportedAt };
  }

  /** Whether the version here is the same doctor's later one, or the package's was known here before. */
  isOld(record: { received?: RowOrigin }, known: RowOrigin | undefined): boolean {
    const { doctorCode, exportedAt } = this.originOf(record);
    return this.#isOwnPast || (known?.doctorCode === doctorCode && exportedAt < known.exportedAt);
  }

  /** Whether the sender had seen a version. Otherwise it and his were written apart. */
  hadSeen({ doctorCode, exportedAt }: RowOrigin): boolean {
    const { doctor, received } = this.manifest;
    return (
      doctorCode === doctor.code ||
      received.some((each) => each.doctorCode === doctorCode && each.exportedAt >= exportedAt)
    );
  }
}
