/*
 * Checks and normalises what callers send for each exchange and for the writing of an invoice. The
 * types are taken from the schemas' output, so the code behind them sees defaults filled in and
 * numeric identifiers already turned into strings.
 */
import { z } from 'zod';
import { pidVariants } from '#shared/billing/invoices/invoice-steps.ts';
import { actLines, pidInvoiceFields, sourceFields } from '../../billing/billing.ts';
import { day, filled, flag, oneOf, rowId, whole } from '../../core/calls/fields.ts';

/** Other programs send identifiers as numbers too. */
export const identifier = z.union([filled, z.number().transform(String)]);
export const variant = oneOf(...pidVariants);
/**
 * A simulation needs at least one act for the CNS. The acts outside its tariff use plain
 * `actLines`, as they may be none.
 */
export const someActLines = actLines.refine((lines) => lines.length > 0);

/**
 * Null and a missing value are treated alike. Without a date, `simulate` takes the current day.
 */
export const simulationRequest = z.object({
  matricule: identifier,
  codesCNS: someActLines,
  codeJustificationMedical: z.string().nullish(),
  invoiceId: identifier.nullish(),
  numeroMemoireHonoraires: identifier.nullish(),
  complementInformation: z.string().nullish(),
  devise: z.string().nullish(),
  dateEtablissementMemoireHonoraires: day.nullish(),
});
export type SimulationRequest = z.output<typeof simulationRequest>;

export const contestation = z.object({
  idReponseSimulation: identifier,
  identifiantAnomalie: identifier,
  codeContestation: identifier,
  textContestation: z.string().default(''),
});
export type Contestation = z.output<typeof contestation>;

/**
 * A caller that names only the simulation confirms all three points, since a missing flag becomes
 * true.
 */
export const validation = z.object({
  idReponseSimulation: identifier,
  validationMedecin: flag.default(true),
  validationPersonneProtegee: flag.default(true),
  acquittementParticipationPersonnelle: flag.default(true),
});
export type Validation = z.output<typeof validation>;

export const writeCommand = z.object({
  /** "retry-write" never validates: it only finishes a payment that the CNS has accepted. */
  mode: oneOf('validate', 'retry-write'),
  variant,
  validation,
  /** The shares are taken from the simulation in its `data`, whatever the caller names. */
  invoice: z.object({ ...pidInvoiceFields, requestKey: filled }),
  ...sourceFields,
  convertInvoiceId: rowId.nullish(),
  latestInvoiceId: whole.nullish(),
});
export type PidWriteCommand = z.output<typeof writeCommand>;
