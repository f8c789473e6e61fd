/*
 * Checks how a form becomes the input for saving, and how its text boxes are parsed.
 */
import { expect, test } from 'vitest';
import { emptyMcpServerForm, parseKeyValueLines, parseListText } from './mcp-server-form.ts';
import { serverInput } from './server-input.ts';

test('arguments keep commas and repeats, an emptied folder is cleared, and blank secrets are left alone', () => {
  // The blank in environmentText stands for a box with nothing but spaces, which must count as
  // empty and not as a bad line.
  const form = {
    ...emptyMcpServerForm(),
    argsText: '--bbox=110,30\n-v\n-v',
    environmentText: ' ',
    disabledToolsText: 'a, b',
  };
  expect(serverInput(form)).toMatchObject({
    args: ['--bbox=110,30', '-v', '-v'],
    workingDirectory: '',
    environment: undefined,
    disabledTools: ['a', 'b'],
  });
  // The same form under HTTP: the untouched variable has to arrive as empty text, not be left out.
  expect(serverInput({ ...form, transport: 'streamable-http' }).bearerTokenEnvVar).toBe('');
});

test('the texts of a form are parsed', () => {
  expect(parseListText('a, b\nb,,c')).toEqual(['a', 'b', 'c']);
  expect(parseKeyValueLines(' NAME=a=b\n\n')).toEqual({ NAME: 'a=b' });
  expect(() => parseKeyValueLines('=x')).toThrow('“=x”应使用 KEY=VALUE 格式');
});
