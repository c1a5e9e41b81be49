/*
 * Draws the card that offers to take notes of a meeting and carries one answer back over the
 * bridge. The prompt can come in two ways, as an event and as the reply to a request, and the
 * first to bring data is taken. The card is first drawn without being visible. After 50 ms it is
 * shown and the main process hears that the page is ready. An answer hides the card at once and is
 * sent 200 ms later, so the way out is seen before the main process acts.
 */
import { X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { MeetingPrompt } from '../common/meetingNotificationChannels.ts';
import './meetingNotification.css';

/** The card is drawn once where it comes from, or it would not slide in. */
const DRAWN_AFTER_MS = 50;
/** Most of the way out. */
const ANSWERED_AFTER_MS = 200;

/** Offers to take notes of a meeting. The window is there for one offer, and one answer. */
export default function MeetingNotificationWindow() {
  const [data, setData] = useState<MeetingPrompt>();
  const [isVisible, setIsVisible] = useState(false);
  const isAnswered = useRef(false);

  useEffect(() => {
    // Both ways share this flag. A null reply doesn't set it, so a prompt sent afterwards is still
    // taken.
    let isAccepted = false;
    const accept = (data: MeetingPrompt | null) => {
      if (!data || isAccepted) return;
      isAccepted = true;
      setData(data);
      setTimeout(() => {
        setIsVisible(true);
        void globalThis.bridge?.meetingNotificationReady();
      }, DRAWN_AFTER_MS);
    };
    const { bridge } = globalThis;
    // Listening starts before the request is made, so a prompt sent while the reply is under way
    // isn't lost.
    const unsubscribe = bridge?.onMeetingNotificationData(accept);
    bridge?.getMeetingNotificationData().then(accept, () => {}); // without an answer it is sent
    return unsubscribe;
  }, []);

  const respond = (answer: 'start' | 'dismiss') => {
    if (!data || isAnswered.current) return;
    // A ref changes at once, while state would still hold its old value for a second click before
    // the next render. Until a prompt is there, clicks do nothing, as there is no detectionId to
    // answer for.
    isAnswered.current = true;
    setIsVisible(false);
    setTimeout(
      () => void globalThis.bridge?.meetingNotificationRespond(data.detectionId, answer),
      ANSWERED_AFTER_MS,
    );
  };

  return (
    <main className="meeting-notification-window">
      <MeetingCard title={data?.title} body={data?.body} isVisible={isVisible} onRespond={respond} />
    </main>
  );
}

interface MeetingCardProps {
  title?: string;
  body?: string;
  isVisible: boolean;
  onRespond(answer: 'start' | 'dismiss'): void;
}

/**
 * An empty title or body gets the default words just as a missing one does.
 */
export function MeetingCard({ title, body, isVisible, onRespond }: MeetingCardProps) {
  const takeClicks = (wanted: boolean) => void globalThis.bridge?.setNotificationInteractivity(wanted);
  return (
    <section
      className="meeting-card"
      data-visible={isVisible || undefined}
      onPointerEnter={() => takeClicks(true)}
      onPointerLeave={() => takeClicks(false)}
    >
      <button
        type="button"
        className="meeting-card-dismiss"
        aria-label="Dismiss"
        onClick={() => onRespond('dismiss')}
      >
        <X size={12} />
      </button>
      <RecordingLogo />
      <div className="meeting-card-texts">
        <h1>{title || 'Meeting Detected'}</h1>
        <p>{body || 'Want to take notes?'}</p>
      </div>
      <button type="button" className="meeting-card-start" onClick={() => onRespond('start')}>
        Start Recording
      </button>
    </section>
  );
}

const RecordingLogo = () => (
  <svg className="meeting-card-logo" viewBox="0 0 18 18" aria-hidden="true">
    <rect width="18" height="18" rx="4.500" fill="#2056DF" />
    <g fill="none" stroke="#fff" strokeWidth="1.200" strokeLinecap="round">
      <circle cx="9" cy="9" r="6" />
      <path d="M6.500 8v2M9 6.500v5M11.500 8v2" />
    </g>
  </svg>
);
