import { demoDoctors } from '../core/data/demo-practice.ts';
import { getIsDemo } from '../core/data/installation.ts';
import { operation } from '../core/operation.ts';
import { createDemoPractice, removeDemoDoctors } from './demo.ts';
import { readPeople } from './people.ts';

/** The demo practice, for trying the application. */
export const demoOperations = {
  /** The demo's users and their passwords, once they exist. */
  'get-demo-people': operation('computer', {
    needs: 'nothing',
    reads: ['installation', 'doctors'],
    run: readPeople,
  }),
  /** Returns the doctor to open first. */
  'create-demo-practice': operation('computer', { needs: 'first-start', run: createDemoPractice }),
  /** Returns the removed doctors. Without a demo, doctors with these codes aren't the demo's and stay. */
  'remove-demo-doctors': operation('computer', {
    needs: 'nothing',
    run: async () => {
      if (!getIsDemo()) return [];
      await removeDemoDoctors();
      return demoDoctors;
    },
  }),
};
