type ClassInput = string | number | boolean | null | undefined | ClassInput[] | { [name: string]: unknown };

const sides: Record<string, string> = { '': 'trbl', x: 'rl', y: 'tb', t: 't', r: 'r', b: 'b', l: 'l' };

/** Utility classes that set one property each, under its name. */
const utilities: Record<string, RegExp> = {
  display: /^(block|inline|inline-block|flex|inline-flex|grid|inline-grid|contents|hidden)$/,
  position: /^(static|fixed|absolute|relative|sticky)$/,
  fontSize: /^text-(xs|sm|base|lg|\d*xl|\[[\d.]+\w+\])$/,
  textAlign: /^text-(left|center|right|justify|start|end)$/,
  color: /^text-/,
  fontWeight: /^font-(thin|extralight|light|normal|medium|semibold|bold|extrabold|black)$/,
  fontFamily: /^font-/,
  flexDirection: /^flex-(row|col)(-reverse)?$/,
  borderWidth: /^border(-\d+)?$/,
  borderColor: /^border-\D/,
  flexWrap: /^flex-(wrap|nowrap|wrap-reverse)$/,
};

/** Utilities whose name tells the property that they set. */
const named =
  /^-?((?:min-|max-)?[wh]|z|top|right|bottom|left|gap(?:-[xy])?|rounded(?:-[trbl]{1,2})?|overflow(?:-[xy])?|items|justify|self|flex|grow|shrink|basis|order|leading|tracking|bg|shadow|opacity|cursor|select)(-|$)/;

/** Joins class names; of two utility classes that set the same property, the later one stays. */
export function mergeClassNames(...inputs: ClassInput[]): string {
  const taken = new Set<string>();
  return flatten(inputs)
    .reverse()
    .filter((name) => {
      const properties = propertiesOf(name);
      const isLost = properties.length > 0 && properties.every((property) => taken.has(property));
      for (const property of properties) taken.add(property);
      return !isLost;
    })
    .reverse()
    .join(' ');
}

function flatten(input: ClassInput): string[] {
  if (!input || input === true) return [];
  if (Array.isArray(input)) return input.flatMap(flatten);
  if (typeof input === 'object')
    return Object.keys(input)
      .filter((name) => input[name])
      .flatMap(flatten);
  return String(input).split(/\s+/).filter(Boolean);
}

/** What a utility class sets, each with the state or screen size it is for; nothing for any other class. */
function propertiesOf(name: string): string[] {
  const [, condition = '', utility = ''] = /^((?:[\w-]+:)*)(.*)$/.exec(name) ?? [];
  const [, space, side = ''] = /^-?([pm])([xytrbl]?)-/.exec(utility) ?? [];
  const properties = space
    ? [...(sides[side] ?? '')].map((one) => space + one)
    : /^size-/.test(utility)
      ? ['w', 'h']
      : [
          Object.keys(utilities).find((property) => utilities[property]?.test(utility)) ??
            named.exec(utility)?.[1],
        ];
  return properties.filter((property) => property !== undefined).map((property) => condition + property);
}
