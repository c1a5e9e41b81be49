/*
 * Shows the kit's cells, dialogs and smooth corners in variants that the application screens of
 * the showcase leave out. Each part is self-contained: what can be edited or opened is held in
 * local state and is gone when the page is left. The corner samples are pure data in one table,
 * drawn by a single loop, so a new variant needs just another entry.
 */
import { AudioLines, Volume2 } from 'lucide-react';
import { type ComponentProps, useState } from 'react';
import { Cell } from '../../kit/ui/Cell.tsx';
import { CellStack } from '../../kit/ui/CellStack.tsx';
import { AlertDialogBox, ConfirmDialogBox } from '../../kit/ui/DialogBoxes.tsx';
import { KitButton } from '../../kit/ui/KitButton.tsx';
import { pressable } from '../../kit/ui/pressable.ts';
import { Section } from '../../kit/ui/Section.tsx';
import { SmoothCorners } from '../../kit/ui/smoothCorners/SmoothCorners.tsx';
import { useDialogs } from '../../kit/ui/useDialogs.ts';

/**
 * Built once at module level, since a React element can't change and may stand in several cells at
 * a time.
 */
const microphone = <Cell.Start type="Icon" iconType={<AudioLines color="#fff" />} />;
const volume = <Cell.Start type="Icon" iconType={<Volume2 color="#fff" />} />;

/** What the screens don't show of the kit's cells. */
export function ShowcaseCells() {
  // The text and the colour are controlled inputs: without these states and their setters the
  // cells would fall back to the old value on each edit.
  const [name, setName] = useState('Vorlen');
  const [color, setColor] = useState('#2f6df0');
  return (
    <Section>
      <Section.Item header="Строки" description="Подпись под карточкой объясняет, что в ней выбирают.">
        <Cell start={microphone} end={<Cell.End label="43%" caption="из 892 МБ" />}>
          <Cell.Text title="Corvena" bold description="Модель для распознавания речи" />
        </Cell>
        <Cell end={<Cell.Part type="Chevron" />}>
          <Cell.Text title="Три строки" description="Что это такое" caption="И что ещё стоит знать" />
        </Cell>
        <Cell
          end={
            <Cell.Part type="ColorPicker" value={color} onChange={({ target }) => setColor(target.value)} />
          }
        >
          <Cell.Text type="Accent" title="Цвет" />
        </Cell>
        <Cell>
          <Cell.Editable label="Имя" value={name} onChange={setName} onClear={() => setName('')} />
        </Cell>
        <Cell.Switch disabled ariaLabel="Нельзя переключить">
          <Cell.Text title="Нельзя переключить" />
        </Cell.Switch>
      </Section.Item>
      <CellStack>
        <CellStack.Morph>
          <Cell start={microphone} end={<Cell.Text title="2" />}>
            <Cell.Text title="Звук" description="Микрофон, громкость" bold />
          </Cell>
          <Cell start={volume}>
            <Cell.Text title="Громкость" description="Чего и насколько" bold />
          </Cell>
        </CellStack.Morph>
        <Cell start={microphone}>
          <Cell.Text title="Микрофон" />
        </Cell>
      </CellStack>
    </Section>
  );
}

export function ShowcaseDialogs() {
  // The hook gives the state of both dialogs and the functions to show and hide them. The states
  // are spread into the dialog boxes below, while the rest stays together as dialogs.
  const { confirmDialog, alertDialog, ...dialogs } = useDialogs();
  const alert = () =>
    dialogs.showAlertDialog({ title: 'Хоткей занят', description: 'Его уже использует другая программа.' });
  // Only texts are handed over and no action, so confirming deletes nothing.
  const confirm = () =>
    dialogs.showConfirmDialog({
      title: 'Удалить запись?',
      description: 'Вернуть её будет нельзя.',
      confirmText: 'Удалить',
      cancelText: 'Отмена',
    });
  // Both boxes are always rendered and get their state from the hook; the buttons merely call the
  // show functions. The disabled button has no press handler at all.
  return (
    <div className="showcase-buttons">
      <KitButton variant="filled" isShine label="Сообщить" {...pressable(alert)} />
      <KitButton variant="tinted" label="Спросить" {...pressable(confirm)} />
      <KitButton variant="plain" label="Обычная" {...pressable(() => {})} />
      <KitButton variant="gray" label="Серая" {...pressable(() => {})} />
      <KitButton variant="disabled" label="Недоступна" />
      <AlertDialogBox {...alertDialog} onOk={() => {}} onOpenChange={dialogs.hideAlertDialog} />
      <ConfirmDialogBox {...confirmDialog} variant="destructive" onOpenChange={dialogs.hideConfirmDialog} />
    </div>
  );
}

/**
 * The common base of the border samples. Each adds its style after the spread, and the gradient
 * one replaces the colour there, so the order inside those objects matters.
 */
const border = { width: 6, opacity: 1, color: '#2f6df0' };
/**
 * Used both as an outer shadow and, in one sample, as an inner one, so a change here moves both.
 */
const shadow = { offsetX: 0, offsetY: 4, blur: 6, spread: 0, color: '#000', opacity: 0.3 };
/**
 * The const assertion keeps "linear" a literal type; as a plain string it would not fit a property
 * that accepts certain words only.
 */
const sunset = {
  type: 'linear',
  angle: 90,
  stops: [
    { offset: 0, color: '#ff885e' },
    { offset: 1, color: '#665fff' },
  ],
} as const;

/**
 * The key is both the label and the React key. An entry is spread over the default corners of
 * radius 26 and replaces that object as a whole: "squircle" comes out with radius 30, "dashed" has
 * no corners of its own and keeps 26. An entry that sets corners must therefore give its radius
 * again. The last one passes border and shadow as ordinary CSS instead of the component's own
 * properties.
 */
const boxes: Record<string, ComponentProps<typeof SmoothCorners>> = {
  squircle: { corners: { radius: 30 }, shadow },
  superellipse: { corners: { radius: 30, curve: 'superellipse' }, shadow },
  clothoid: { corners: { radius: 30, curve: 'clothoid' }, shadow },
  arc: { corners: { radius: 30, curve: 'arc' }, shadow, shadowStrategy: 'box-shadow' },
  dashed: { innerBorder: { ...border, style: 'dashed' } },
  dotted: { middleBorder: { ...border, style: 'dotted' } },
  double: { middleBorder: { ...border, style: 'double' } },
  groove: { innerBorder: { ...border, style: 'groove' } },
  ridge: { innerBorder: { ...border, style: 'ridge' } },
  gradient: { outerBorder: { ...border, color: sunset } },
  'inner shadow': { innerShadow: shadow },
  'by style': { style: { border: '2px solid rgb(47 109 240)', boxShadow: '0 4px 8px rgb(0 0 0 / 0.3)' } },
};

export function ShowcaseCorners() {
  return (
    <div className="showcase-corners">
      {Object.entries(boxes).map(([name, box]) => (
        <SmoothCorners key={name} className="showcase-corner" corners={{ radius: 26 }} {...box}>
          {name}
        </SmoothCorners>
      ))}
    </div>
  );
}
