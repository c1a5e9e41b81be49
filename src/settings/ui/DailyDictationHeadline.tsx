import { Headline } from '../../kit/ui/Headline.tsx';

export const DailyDictationHeadline = () => (
  <Headline
    className="zovudude-settings-start-view"
    title="Всё готово"
    description={'Откройте любую программу, нажмите хоткей и\u00a0начните говорить'}
  />
);
