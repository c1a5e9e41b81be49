/*
 * Draws its children as a pile of cards that spreads into a list. CellStack keeps the expanded
 * flag or takes it from its owner, picks a spring by the skin, and hands both down twice: as props
 * to the layer around each card, and by context to CellStackMorph, which redraws one cell for the
 * closed and the open state. The front layer toggles by pointer and keyboard; the layers behind it
 * stay mounted, but their contents are inert while the pile is closed.
 */
import * as m from 'motion/react-m';
import { Children, createContext, isValidElement, type ReactNode, use, useRef } from 'react';
import type { CellProps, CellTextProps } from './Cell.tsx';
import { Cell } from './Cell.tsx';
import { SPRING_PRESETS, TRANSITION_PRESETS } from './motionPresets.ts';
import { pressable } from './pressable.ts';
import { useSmoothCorners } from './smoothCorners/useSmoothCorners.ts';
import { useOwnState } from './useOwnState.ts';
import { useSkin } from './useSkin.ts';
import './cellStack.css';

type Spring = (typeof SPRING_PRESETS)['APPLE' | 'MATERIAL'];

/**
 * A morph with no stack around it reads this default: closed and without a spring, which is why
 * `spring` is optional here.
 */
const CellStackContext = createContext<{ expanded: boolean; spring?: Spring }>({ expanded: false });

export interface CellStackProps {
  /** One card each. The first is always seen, and opens the others. */
  children: ReactNode;
  defaultExpanded?: boolean;
  /** Given, its owner keeps the state. */
  expanded?: boolean;
  onExpandedChange?: (expanded: boolean) => void;
  ariaLabel?: string;
}

/** A pile of cells that opens into a list. */
export function CellStack({
  children,
  defaultExpanded = false,
  expanded: given,
  onExpandedChange,
  ariaLabel = 'Раскрыть дополнительные настройки',
}: CellStackProps) {
  const { isApple } = useSkin();
  const [expanded, setExpanded] = useOwnState(given, defaultExpanded, onExpandedChange);
  const spring = SPRING_PRESETS[isApple ? 'APPLE' : 'MATERIAL'];
  // Null and booleans are dropped, so a card left out by a condition takes up no depth. Elements
  // come out with keys; plain text has none and falls back to its depth.
  const cards = Children.toArray(children);
  const toggle = () => setExpanded(!expanded);
  // A click that reaches the group can only open the pile: once `expanded` is true the handler
  // stops at `||`, so using the cards of an open list never closes it.
  return (
    <CellStackContext value={{ expanded, spring }}>
      {/* biome-ignore lint/a11y: the first card is there for the keyboard */}
      <div
        className="cell-stack"
        role="group"
        aria-label={ariaLabel}
        data-expanded={expanded}
        onClick={() => expanded || toggle()}
      >
        {cards.map((card, depth) => (
          <CellStackLayer
            key={isValidElement(card) ? card.key : depth}
            depth={depth}
            total={cards.length}
            expanded={expanded}
            spring={spring}
            isApple={isApple}
            onPress={depth === 0 ? toggle : undefined}
          >
            {card}
          </CellStackLayer>
        ))}
      </div>
    </CellStackContext>
  );
}

interface CellStackLayerProps {
  children: ReactNode;
  depth: number;
  total: number;
  expanded: boolean;
  spring: Spring;
  isApple: boolean;
  /** Of the first card. */
  onPress?: () => void;
}

/**
 * `onPress` marks the front card: its box takes the press handlers and `aria-expanded`. Without it
 * the children go into an inner box that fades and is inert while closed. `zIndex` counts down
 * with depth, so three cards get 3, 2 and 1.
 */
function CellStackLayer({ children, depth, total, expanded, spring, isApple, onPress }: CellStackLayerProps) {
  const card = useRef<HTMLDivElement>(null);
  const radius = isApple ? 26 : 16;
  useSmoothCorners(card, { radius: expanded ? 0 : radius, smoothing: 0.6 }, { autoEffects: false });
  return (
    <m.div
      ref={card}
      className="cell-stack-card"
      layout
      initial={false}
      animate={layerTarget(depth, expanded)}
      transition={spring}
      style={{ zIndex: total - depth }}
      data-cell-stack-depth={depth}
      {...(onPress && { ...pressable(onPress), 'aria-expanded': expanded })}
    >
      {onPress ? (
        children
      ) : (
        <m.div
          initial={false}
          animate={{ opacity: expanded ? 1 : 0 }}
          transition={{ duration: 0.15, ease: 'linear' }}
          aria-hidden={!expanded}
          inert={!expanded}
        >
          {children}
        </m.div>
      )}
    </m.div>
  );
}

/** Closed, the second card peeks out below the first, and those behind it are hidden. */
export function layerTarget(depth: number, expanded: boolean) {
  if (expanded || depth === 0) return { y: 0, scale: 1, opacity: 1 };
  // Depth 1 gives y 13, scale 0.91 and opacity 0.5; depth 2 gives 26, 0.82 and 0.
  return { y: 13 * depth, scale: 1 - 0.09 * depth, opacity: depth === 1 ? 0.5 : 0 };
}

export interface CellStackMorphProps {
  /** The cell of the closed stack, and that of the open one if it differs. */
  children: ReactNode;
  /** Keeps the end of the first, and turns it over while the stack is open. */
  rotateEndOnExpand?: boolean;
}

CellStack.Morph = CellStackMorph;

export function CellStackMorph({ children, rotateEndOnExpand = false }: CellStackMorphProps) {
  const { expanded, spring } = use(CellStackContext);
  // The child cells are read as data, not rendered. With one child both states show the same; with
  // none the cell is empty.
  const [first, second = first] = Children.toArray(children).map(readCell);
  const now = (expanded ? second : first) ?? {};
  // A turning end is the first cell's in both states, so one text rotates instead of being
  // swapped.
  const end = rotateEndOnExpand ? first?.end : now.end;
  // The outer box of the starts only names the state, and motion hands that name to the variants
  // of the two inside. The turn runs 1.5 times slower than the spring with the same bounce:
  // stiffness 450 and damping 30 would become 200 and 20.
  return (
    <Cell
      start={
        (first?.start || second?.start) && (
          <m.div className="cell-stack-starts" initial={false} animate={expanded ? 'expanded' : 'collapsed'}>
            <m.div variants={frontStart}>{second?.start}</m.div>
            <m.div variants={behindStart}>{first?.start}</m.div>
          </m.div>
        )
      }
      end={
        end && (
          <m.div
            className={rotateEndOnExpand ? 'cell-stack-turning' : undefined}
            initial={false}
            animate={{ rotate: rotateEndOnExpand && expanded ? 180 : 0 }}
            transition={
              spring && { ...spring, stiffness: spring.stiffness / 1.5 ** 2, damping: spring.damping / 1.5 }
            }
          >
            <Cell.Text title={end} />
          </m.div>
        )
      }
    >
      <Cell.Text title={now.title} description={now.description} bold={now.bold} />
    </Cell>
  );
}

const transition = TRANSITION_PRESETS.MATERIAL_STANDARD;
const frontStart = {
  collapsed: { scale: 0.6, x: -6, y: -6, transition },
  expanded: { scale: 1, x: 0, y: 0, transition },
};
const behindStart = {
  collapsed: { scale: 0.6, x: 6, y: 6, opacity: 1, transition },
  expanded: { scale: 0, x: 0, y: 0, opacity: 0, transition },
};

/** What a cell shows, if its body and its end are texts. */
function readCell(cell: ReactNode): Partial<CellTextProps> & Pick<CellProps, 'start' | 'end'> {
  if (!isValidElement<CellProps>(cell)) return {};
  const textOf = (part: ReactNode) => (isValidElement<CellTextProps>(part) ? part.props : undefined);
  const { start, end, children } = cell.props;
  // `start` and `end` follow the spread, so they win over props of the same name on the text.
  return { ...textOf(children), start, end: textOf(end)?.title };
}
