import { z } from 'zod';
import { dayOf } from '#shared/documents/pages/values.ts';
import { extensionPoint } from '#shared/extension-point.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import {
  breastFeedings,
  type DrugCheckRef,
  drugCheckRef,
  keyOfRef,
  type VidalCheckResult,
} from '#shared/prescriptions/check.ts';
import { element, optional } from '#shared/xml/write.ts';
import * as field from '../core/calls/fields.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { extensionsOf } from '../core/feature.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { callService, type ServiceRequest, type ServiceResponse, textOf } from '../network/services.ts';
import { readCard } from '../patients/patients.ts';
import { byPatient } from '../record/record.ts';

/** Supplies the doctor's client certificate, or null if there is none. */
export const checkCertificates =
  extensionPoint<(here: DoctorData) => Promise<ServiceRequest['tls'] | null>>();

const refs = z
  .array(z.object({ medicationId: z.number().nullish(), esanteId: z.number().nullish() }))
  .default([])
  .transform((sent) => sent.flatMap((ref) => drugCheckRef(ref) ?? []));

const input = {
  ...byPatient,
  drugs: refs,
  chronicDrugs: refs,
  weeksOfAmenorrhea: z.number().nullish(),
  breastFeeding: z.enum(breastFeedings).default('NONE'),
};
type VidalCheckRequest = z.output<z.ZodObject<typeof input>>;

export const checkOperations = {
  /** A service that fails is a refusal, so that no caller can take it for a report without alerts. */
  'check-prescription-with-vidal': operation('POST vidal/check-prescription', {
    needs: 'patients.profile',
    seconds: 75,
    input,
    async run(request, call): Promise<VidalCheckResult> {
      const tls = await extensionsOf(checkCertificates)[0]?.(call);
      if (!tls) return { code: 'VIDAL_SAAS_P12_REQUIRED' };
      const patient = readCard(call.db, request.patientId) ?? refuse('patient_missing');
      const { vmpIds, notChecked } = collectVidalCheckDrugs(call.db, request);
      if (!vmpIds.length) return { code: 'VIDAL_NOTHING_TO_CHECK', notChecked };
      const response = await callService('vidal', {
        path: 'alerts/full/html',
        headers: { 'content-type': 'text/xml', accept: '*/*' },
        body: buildVidalPrescriptionXml(shownIdentity(patient), request, vmpIds),
        timeoutMs: 60_000,
        ifLost: 'read',
        tls: { ...tls, ca: process.env.VUZO_VIDAL_CA || undefined },
      });
      return { html: pageOf(response), notChecked };
    },
  }),
  'get-vidal-monograph': operation('GET vidal/monograph/:vmpId', {
    needs: 'user',
    input: { vmpId: field.rowId },
    run: async ({ vmpId }) => ({
      html: pageOf(await callService('vidalMonographs', { path: String(vmpId) })),
    }),
  }),
};

/** Its relative addresses lead to the service, wherever it is shown, and its links open new windows. */
function pageOf(response: ServiceResponse): string {
  const html = textOf(response);
  if (!html.trim()) return '';
  const [start = ''] = /^(\s|<\?[^>]*>|<!--[\s\S]*?-->)*(<!doctype[^>]*>)?/i.exec(html) ?? [];
  // Of two, the first counts.
  const [, , own = ''] = /<base\s[^>]*?\bhref\s*=\s*(["']?)([^"'\s>]+)\1/i.exec(html) ?? [];
  const href = URL.parse(own, response.url)?.href ?? response.url;
  const base = element('base', [], { href, target: '_blank' });
  return `${start}${base}${html.slice(start.length)}`;
}

/** A product that is prescribed twice counts twice, since that is worth an alert. A chronic line repeats nothing. */
function collectVidalCheckDrugs(db: Database, { drugs, chronicDrugs }: VidalCheckRequest) {
  const vmpIds: number[] = [];
  const seen = new Set<number>();
  const notChecked = new Map<string, DrugCheckRef>();
  [...drugs, ...chronicDrugs].forEach((ref, index) => {
    const product = db.get<{ id: number; vmp_id: number }>`SELECT id, vmp_id FROM medications_esante_registry
      WHERE vmp_id > 0 AND id = iif(${ref.medicationId} IS NULL, ${ref.esanteId},
        (SELECT esante_id FROM medications WHERE id = ${ref.medicationId}))`;
    if (!product) notChecked.set(keyOfRef(ref), notChecked.get(keyOfRef(ref)) ?? ref);
    else if (index < drugs.length || !seen.has(product.id)) {
      vmpIds.push(product.vmp_id);
      seen.add(product.id);
    }
  });
  return { vmpIds, notChecked: [...notChecked.values()] };
}

function buildVidalPrescriptionXml(
  { birth_date, sex }: { birth_date?: string | null; sex?: string | null },
  { weeksOfAmenorrhea: weeks, breastFeeding }: VidalCheckRequest,
  vmpIds: readonly number[],
): string {
  const isPregnant = weeks && Number.isInteger(weeks) && weeks >= 1 && weeks <= 45;
  return String(
    element('prescription', [
      element('patient', [
        optional('dateOfBirth', dayOf(birth_date) && `${dayOf(birth_date)}T00:00:00`),
        element('gender', sex === 'male' || sex === 'female' ? sex.toUpperCase() : 'UNKNOWN'),
        optional('weeksOfAmenorrhea', isPregnant ? weeks : null),
        element('breastFeeding', breastFeeding),
      ]),
      element(
        'prescription-lines',
        vmpIds.map((id) => element('prescription-line', element('drug', `vidal://vmp/${id}`))),
      ),
    ]),
  );
}
