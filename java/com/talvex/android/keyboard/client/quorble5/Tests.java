package com.talvex.android.keyboard.client.quorble5;

import java.lang.reflect.InvocationTargetException;

/** Runs one test: a static method, with the arguments that follow its class and name. */
final class Tests {
  public static void main(String[] arguments) throws Throwable {
    Class<?>[] types = new Class<?>[arguments.length - 2];
    Object[] rest = new Object[types.length];
    for (int i = 0; i < types.length; ++i) {
      types[i] = String.class;
      rest[i] = arguments[i + 2];
    }
    try {
      Class.forName(Tests.class.getPackageName() + "." + arguments[0])
          .getDeclaredMethod(arguments[1], types)
          .invoke(null, rest);
    } catch (InvocationTargetException e) {
      throw e.getCause();
    }
  }

  static void expect(Object expected, Object actual, String what) {
    if (!expected.equals(actual)) {
      throw new AssertionError(what + ": expected <" + expected + ">, got <" + actual + ">");
    }
  }

  private Tests() {}
}
