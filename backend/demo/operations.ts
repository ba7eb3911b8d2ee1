import { demoDoctors } from '../core/demo-practice.ts';
import { getIsDemo } from '../core/installation.ts';
import { operation } from '../core/operation.ts';
import { createDemoPractice, removeDemoDoctors } from './demo.ts';
import { readPeople } from './people.ts';

/** A practice to try before there is a real one. */
export const demoOperations = {
  /** How its people sign in, as soon as they are there. */
  'get-demo-people': operation('local', {
    needs: 'nothing',
    reads: ['installation', 'doctors'],
    run: readPeople,
  }),
  /** Answers the doctor whose account comes first. */
  'create-demo-practice': operation('local', { needs: 'first-start', run: createDemoPractice }),
  /** Answers the doctors who are gone. Without a demo, whoever has their codes is somebody else. */
  'remove-demo-doctors': operation('local', {
    needs: 'nothing',
    run: async () => {
      if (!getIsDemo()) return [];
      await removeDemoDoctors();
      return demoDoctors;
    },
  }),
};
