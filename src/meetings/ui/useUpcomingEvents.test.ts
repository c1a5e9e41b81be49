// @vitest-environment happy-dom
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { stubBridge } from '../../../test/bridge.ts';
import { getSettings } from '../../settings/ui/settingsStore.ts';
import { minutesAhead, useUpcomingEvents } from './useUpcomingEvents.ts';

afterEach(cleanup);

test('the meetings are there as long as a calendar is connected, and follow it', async () => {
  const [first, second] = [[{ id: 'first' }], [{ id: 'second' }]];
  const { answers, calls, listeners } = stubBridge({
    gcalGetUpcomingEvents: { success: true, events: first },
  });
  const { result } = renderHook(() => useUpcomingEvents());
  expect(result.current).toEqual({ events: [], isLoading: false, isConnected: false });
  // Without a connected account the calendar isn't even asked.
  expect(calls).toEqual([]);

  // The account goes through the real settings store, so the hook has to notice the change by
  // itself. Loading shows at once, before any meetings have come.
  act(() => getSettings().setGcalAccounts([{ email: 'ann@example.com' }]));
  expect(result.current.isLoading).toBe(true);
  await waitFor(() => expect(result.current).toEqual({ events: first, isLoading: false, isConnected: true }));
  expect(calls).toEqual([['gcalGetUpcomingEvents', expect.any(Number)]]);

  // The new answer is in place before the event, so the second list can come only from asking
  // again.
  answers.gcalGetUpcomingEvents = { success: true, events: second };
  act(() => listeners.onGcalEventsSynced?.({}));
  await waitFor(() => expect(result.current.events).toEqual(second));
  // A failed request empties the list instead of leaving the earlier meetings there.
  answers.gcalGetUpcomingEvents = new Error('gone');
  act(() => listeners.onGcalEventsSynced?.({}));
  await waitFor(() => expect(result.current).toMatchObject({ events: [], isLoading: false }));

  act(() => getSettings().setGcalAccounts([]));
  // With the last account gone, the subscription must be gone too.
  expect(listeners.onGcalEventsSynced).toBeUndefined();
});

// The time runs to the midnight after six more full days. From 10:30 that is 810 minutes of today
// and 6 × 1440 = 8640, together 9450. Half a second before midnight counts as a whole minute:
// 8641. Seven days with one hour missing give 10,080 − 60 = 10,020.
test.each([
  ['2027-06-15T10:30:00', 9450],
  ['2027-06-15T23:59:59.5', 8641],
  ['2027-03-25T00:00:00', 10_020], // the night in which the clocks go forward
])('at %s the week has %i minutes left', (now, minutes) => {
  // The times carry no offset and are read as local, so the zone must be one whose clocks change
  // that week.
  vi.stubEnv('TZ', 'Europe/Berlin');
  expect(minutesAhead(new Date(now))).toBe(minutes);
  vi.unstubAllEnvs();
});
