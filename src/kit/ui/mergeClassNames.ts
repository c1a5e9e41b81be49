import { type ClassValue, clsx } from 'clsx';
import { twMerge } from 'tailwind-merge';

/** Joins class names; of two utility classes that set the same property, the later one stays. */
export const mergeClassNames = (...inputs: ClassValue[]): string => twMerge(clsx(inputs));
