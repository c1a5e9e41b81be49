/** 1 when the first is newer. A pre-release counts as its release, and what holds no number as equal. */
export function compareVersions(one: string, other: string): -1 | 0 | 1 {
  const [a, b] = [one, other].map((version) => version.replace(/-.*/s, '').split('.')) as [
    string[],
    string[],
  ];
  for (let place = 0; place < Math.max(a.length, b.length); place++) {
    const difference = Number.parseInt(a[place] ?? '0', 10) - Number.parseInt(b[place] ?? '0', 10);
    if (Number.isNaN(difference)) return 0;
    if (difference !== 0) return difference < 0 ? -1 : 1;
  }
  return 0;
}
