/*
 * Measures how long the lab trends of a patient with many reports take, once with nothing cached
 * and once again. It stores the reports in an installation of its own, asks for their sources
 * twice and merges these into series. Beside both times it reports the longest delay of the event
 * loop during them.
 */
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { buildLabTrendSeries } from '#shared/charts/lab-series.ts';
import { timed } from '../../tools/compare.ts';
import { addDoctor, openInstallation } from '../app/testing.ts';
import { storeDocument } from '../files/files.ts';
import { addPatient } from '../patients/patients.ts';
import { jean } from '../patients/testing.ts';

/**
 * The first five names are the ones expected to become series; the fifteen others are there to be
 * read and left out.
 */
const names = [
  'Hémoglobine',
  'Glycémie',
  'Créatinine',
  'LDL',
  'HbA1c',
  ...Array.from({ length: 15 }, (_, index) => `Analyse ${index}`),
];

/** Times a patient's 300 lab results, of twenty analyses each, from the call to the merged series. Drawing isn't included. */
export async function bench() {
  const { close } = openInstallation();
  try {
    const data = addDoctor();
    addPatient(data, jean);
    const results = names.map(
      (name) =>
        `<Result><DescriptionInternal>${name}</DescriptionInternal><ResultValue>12,5</ResultValue><Unit>mg/dL</Unit><ReferenceValue>10 - 20</ReferenceValue></Result>`,
    );
    // One report a month: index 0 is January 2000, index 299 is December 2024.
    for (let index = 0; index < 300; index++) {
      const date = `<SpecimenDate><Date year="${2000 + Math.floor(index / 12)}" month="${(index % 12) + 1}" day="1"/></SpecimenDate>`;
      const bytes = Buffer.from(`<Record><Body>${date}${results.join('')}</Body></Record>`);
      // `contentType: 1` is one of the marks by which collectLabTrendSources picks a file.
      await storeDocument(data, {
        source: 'upload',
        parts: [{ name: 'result.xml', bytes }],
        patient: 1,
        details: { contentType: 1 },
      });
    }
    // Going through JSON and back counts the cost of turning the answer into text and reading it
    // again.
    const read = () =>
      timed(async () => {
        const { sources } = JSON.parse(
          JSON.stringify(await data.ask('get-lab-trend-sources', { patientId: 1 })),
        );
        // A quick but incomplete result mustn't pass for a good time.
        if (buildLabTrendSeries(sources).length !== 5) throw new Error('the series are incomplete');
      });
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    // The array is evaluated in order, so the second read starts after the first and finds the
    // samples that it left in the cache.
    const [first, again] = [await read(), await read()];
    delay.disable();
    // A ratio above 1 is slower than the time aimed at: 450 ms against 300 would be 1.5.
    return [
      { name: 'trends, first time', value: first, unit: 'ms', against: 300, ratio: first / 300 },
      { name: 'trends, afterwards', value: again, unit: 'ms', against: 50, ratio: again / 50 },
      { name: 'trends, longest hold of the back end', value: delay.max / 1e6, unit: 'ms' },
    ];
  } finally {
    // Also closed when a read fails, so that no installation stays open.
    await close();
  }
}
