import { useEffect, useState } from 'react';
import { useSettingsStore } from '../../settings/ui/settingsStore.ts';
import type { CalendarEvent } from '../../storage/common/calendar.ts';

const LOOKAHEAD_DAYS = 7;

/** From now to the end of the sixth day after today, by the clock on the wall. */
export function minutesAhead(now = new Date()): number {
  const end = new Date(now.getFullYear(), now.getMonth(), now.getDate() + LOOKAHEAD_DAYS);
  return Math.max(1, Math.ceil((end.getTime() - now.getTime()) / 60_000));
}

/** The meetings of the coming week, as long as a calendar is connected. */
export function useUpcomingEvents() {
  const isConnected = useSettingsStore((state) => state.gcalConnected);
  const [events, setEvents] = useState<CalendarEvent[]>([]);
  const [isLoading, setIsLoading] = useState(false);

  useEffect(() => {
    if (!isConnected) return;
    let latest = 0;
    async function load() {
      const turn = ++latest;
      setIsLoading(true);
      const answer = await globalThis.bridge?.gcalGetUpcomingEvents(minutesAhead()).catch(() => undefined);
      if (turn !== latest) return;
      setEvents((answer?.success && answer.events) || []);
      setIsLoading(false);
    }
    void load();
    const unsubscribe = globalThis.bridge?.onGcalEventsSynced(() => void load());
    return () => {
      latest++;
      unsubscribe?.();
      setEvents([]);
      setIsLoading(false);
    };
  }, [isConnected]);

  return { events, isLoading, isConnected };
}
